/*
 * Serves a handful of fixed pages as HTML, in Chinese or English as the request prefers. The route
 * takes a name from the address, looks it up in a constant table and answers `not_found` for a
 * name that isn't in it. Otherwise the page and the request go to a renderer, which picks one
 * language for each text and puts the result into a single template. Nothing is stored between
 * requests, so adding a page means adding an entry to the table.
 */
import { CloudError } from "./cloud-error.ts";
import type { CloudRequest } from "./cloud-request.node.ts";
import { CloudReply, type Subject } from "./subject.node.ts";

/** Chinese first. */
type Texts = readonly [zh: string, en: string];

/**
 * The paragraphs appear in the order of the array. A null heading gives a paragraph without an
 * `<h2>` above it, as on the shop pages. The title is used twice, for the browser's tab and for
 * the `<h1>`.
 */
interface WebPage {
  readonly title: Texts;
  readonly paragraphs: readonly (readonly [heading: Texts | null, text: Texts])[];
}

/**
 * The keys are the last part of the address: `tea` is served at `/media/pages/tea`. The texts go
 * into the HTML as they are, so a `<` or `&` in one has to be written as an entity. Both languages
 * of a text make the same statements, so a changed period, such as the 90 or 30 days in `privacy`,
 * must be changed in both.
 */
const pages: Readonly<Record<string, WebPage>> = {
  terms: {
    title: ["用户协议", "Terms of Service"],
    paragraphs: [
      [
        ["这是什么", "What this is"],
        [
          "灵云浏览器让你上网、下载文件、观看和阅读内容。使用它, 就表示你同意这些条款。",
          "Nimbrel lets you browse the web, download files, watch and read. By using it you agree to these terms.",
        ],
      ],
      [
        ["你对自己的行为负责", "You are responsible for what you do"],
        [
          "请只下载和分享你有权使用的内容, 不要用它伤害他人或绕过他人的保护措施。网页内容由其作者负责。",
          "Only download and share what you have the right to, and don't use the app to harm anyone. Web pages are the work of their authors, not ours.",
        ],
      ],
      [
        ["账号", "Accounts"],
        [
          "不登录也能使用。你随时可以注销账号, 同步的数据会一并删除。请保管好密码。",
          "An account is optional. You can delete it at any time, and what it has synced goes with it. Keep your password to yourself.",
        ],
      ],
      [
        ["18+ 内容", "Adult content"],
        ["部分频道只对确认过年龄的成年人开放。", "Some channels open only to adults who have confirmed their age."],
      ],
      [
        ["免责声明", "No warranty"],
        [
          "我们尽力让它好用, 但不保证它永远没有错误。重要的文件请另存一份。",
          "We do our best, but can't promise that nothing ever goes wrong. Keep a second copy of what matters to you.",
        ],
      ],
    ],
  },
  privacy: {
    title: ["隐私政策", "Privacy Policy"],
    paragraphs: [
      [
        ["哪些数据留在设备上", "What stays on your device"],
        [
          "浏览记录、下载和快捷入口, 继续观看和最近搜索的列表, 以及指纹铠甲的检测记录: 最近七天里哪些网站读取过这台设备的特征。清除浏览数据时, 浏览记录、最近搜索和检测记录会被删掉。",
          "Your history, downloads and shortcuts, the lists of what you were watching and have searched for, and the log of the fingerprint armor: which websites have read traits of your device in the last seven days. Clearing your browsing data deletes the history, the last searches and that log.",
        ],
      ],
      [
        ["哪些数据登录后才同步", "What syncs once you sign in"],
        [
          "书签、打开的标签页和部分设置; 网盘里的文件, 以及影片看到了哪里; 出生日期和 18+ 确认; 登录了哪些设备。这些数据只属于你的账号, 注销账号时一并删除。",
          "Bookmarks, open tabs and some settings; the files in your drive, and how far you have watched its films; your date of birth and 18+ confirmation; the devices on which you are signed in. All this belongs to your account alone and is deleted with it.",
        ],
      ],
      [
        ["登录后哪些事会计入任务", "What tasks count once you sign in"],
        [
          "你搜索了一次、用了 AI 搜片、打开了网盘、播放或分享了内容。每件事带有一个编号, 防止重复计数; 播放的编号能看出是哪部影片。搜索的文字和网址不会发送, 编号最多保留 90 天。无痕标签里什么都不计入。",
          "That you have searched, used AI search, opened the drive, played or shared something. Each comes with a number, so that it counts once; that of something played can tell which title it was. Your words and web addresses aren't sent, and we forget the numbers after 90 days. Incognito tabs count for nothing.",
        ],
      ],
      [
        ["我们的服务器会收到什么", "What our servers receive"],
        [
          "在主页搜索框里输入的文字, 用来找相关影片; 你在 AI 搜片里提的问题; 用图片搜索时, 从图片里取出的 64 个颜色, 图片本身不会发送; 你看到和点开的影片; 广告位的请求。无痕标签里什么都不发送。",
          "What you type into the search box of the home page, to find films that match; what you ask AI search; when you search with an image, 64 of its colors, never the image; the titles that you see and open; requests for ads. Incognito tabs send none of this.",
        ],
      ],
      [
        ["应用会报告哪些使用情况", "What the app reports of its use"],
        [
          "同意之后才会开始: 你打开和点按了应用里的什么、在什么时候; 你搜索的文字, 包括在地址栏里输入的; 你播放了什么、看了多久; 你看到和点开的广告。每条报告带有这台设备的一个随机编号, 和一个由屏幕、处理器等特征算出的编号, 清除应用数据后后者也不变; 登录后还有你的账号编号。应用也会报告设备的屏幕、语言、时区、网络和电量, 以及使用时它有没有移动。网址、网页标题和网页内容不在其中。无痕标签里只报告登录和应用自身的状态。报告最多保留 30 天。",
          "Only once you have agreed: what you open and tap in the app, and when; the words that you search for, also in the address bar; what you play, and for how long; the ads that you see and open. Each report names a random number of this device, one made of traits such as its screen and processor, which stays the same when the app's data is deleted, and, while you are signed in, that of your account. The app also tells of the device's screen, language, time zone, network and battery, and whether it moves while you use it. Addresses, titles and content of web pages are no part of it. In incognito only sign-ins and the app's own state are reported. We delete the reports after 30 days.",
        ],
      ],
      [
        ["网站和搜索引擎", "Websites and search engines"],
        ["它们有自己的政策。", "They have policies of their own."],
      ],
    ],
  },
  tea: {
    title: ["云朵茶铺", "Cloud Tea"],
    paragraphs: [
      [null, ["新茶上市, 满两件送茶杯。", "The new harvest is in. Take two, and a cup comes with them."]],
      [null, ["这家店并不存在, 茶也是想象出来的。", "This shop doesn't exist, and neither does its tea."]],
    ],
  },
  crane: {
    title: ["纸鹤文具", "Papercrane"],
    paragraphs: [
      [null, ["每一张纸都想飞。", "Every sheet of paper wants to fly."]],
      [null, ["这家店并不存在, 请用手边的纸。", "This shop doesn't exist. Any paper will do."]],
    ],
  },
  camp: {
    title: ["山月营地", "Moonridge"],
    paragraphs: [
      [null, ["一顶帐篷, 一盏灯, 没有人找你。", "A tent, a lantern, and nobody who wants anything from you."]],
      [null, ["这个营地并不存在, 月亮是真的。", "This camp doesn't exist. The moon does."]],
    ],
  },
};

/** Pages for the web's own visitors: the documents of the brand, and the shops of those who advertise. */
export const webPages: Subject = () => ({
  "GET /media/pages/:name": (request) => {
    // The `!` relies on the router filling in the `:name` of the route.
    const name = request.params.name!;
    // A plain lookup would also find what objects inherit: for `constructor` it would give a
    // function without paragraphs, and rendering would throw a TypeError instead of this
    // `not_found`.
    if (!Object.hasOwn(pages, name)) throw new CloudError("not_found");
    // One address has answers in two languages. `Vary` makes caches keep them apart by
    // `Accept-Language`, or a reader could get the page in the language of whoever asked before.
    return new CloudReply(200, {
      headers: { "Content-Type": "text/html; charset=utf-8", Vary: "Accept-Language" },
      body: documentOf(pages[name]!, request),
    });
  },
});

/**
 * Needs the request only for its language, and picks anew for each text, so nothing rendered is
 * shared between readers.
 */
function documentOf({ title, paragraphs }: WebPage, request: CloudRequest): string {
  // The order of the pair must match the parameters of `request.pick`, Chinese first. The `lang`
  // attribute below picks in the same order, so it names the language that the texts are in.
  const pick = ([zh, en]: Texts) => request.pick(zh, en);
  // An entry with a heading becomes `<h2>…</h2><p>…</p>`, one without only `<p>…</p>`. For `tea`
  // that makes two paragraphs and no `<h2>`.
  const content = paragraphs.map(
    ([heading, text]) => `${heading ? `<h2>${pick(heading)}</h2>` : ""}<p>${pick(text)}</p>`,
  );
  // The page needs no other file: its styles are inline, and `color-scheme` lets the browser
  // choose light or dark colours. The `<head>` and `<body>` tags may be left out in HTML; the
  // parser starts the body at the `<h1>`.
  return `<!doctype html>
<html lang="${request.pick("zh-CN", "en")}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${pick(title)}</title>
<style>
:root { color-scheme: light dark }
body { max-width: 640px; margin: 0 auto; padding: 24px 20px 48px; font: 16px/1.7 system-ui, "Noto Sans CJK SC", sans-serif }
h1 { font-size: 26px; line-height: 1.3 }
h2 { margin: 28px 0 4px; font-size: 17px }
p { margin: 0 0 8px; opacity: .85 }
</style>
<h1>${pick(title)}</h1>
${content.join("\n")}
</html>
`;
}
