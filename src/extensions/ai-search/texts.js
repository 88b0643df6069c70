/** The app names its own language where somebody has chosen one. */
const language = (new URLSearchParams(location.search).get("lang") ?? navigator.language).toLowerCase();
/**
 * Picks the position that is read from each list of translations, once, when the module loads.
 * Anything that isn't Chinese gets English, so "fr" gives 2; "zh-TW" is lower-cased to "zh-tw" and
 * gives 1; plain "zh" gives 0. The pattern relies on that lower-casing. The page language, the
 * texts and the examples all share this order, so a new language needs an entry at the same
 * position in each of them.
 */
const column = !language.startsWith("zh") ? 2 : /hant|tw|hk|mo/.test(language) ? 1 : 0;

/** The language of the page, as documents name it. */
export const pageLanguage = ["zh-Hans", "zh-Hant", "en"][column];

/** In simplified and traditional Chinese and English. */
const texts = {
  name: ["AI 搜片", "AI 搜片", "AI Search"],
  hint: ["说说想看什么", "說說想看什麼", "Describe what to watch"],
  hintWithPicture: ["再加几个词", "再加幾個詞", "Add a few words"],
  search: ["搜索", "搜尋", "Search"],
  empty: ["清空", "清空", "Clear"],
  pickPicture: ["按图片搜片", "按圖片搜片", "Search by image"],
  dropPicture: ["去掉图片", "去掉圖片", "Remove the image"],
  welcome: ["想看什么?", "想看什麼?", "What would you like to watch?"],
  welcomeMore: [
    "说说剧情、地方或心情, 或者选一张图片。比如:",
    "說說劇情、地方或心情, 或者選一張圖片。比如:",
    "Tell the plot, the place or the mood, or choose an image. For example:",
  ],
  nothing: ["没有找到", "沒有找到", "Nothing found"],
  nothingMore: [
    "这里只找首页上的影片和读物。少说一两个词, 或者试试:",
    "這裡只找首頁上的影片和讀物。少說一兩個詞, 或者試試:",
    "Only what the home page has to watch and read is searched. Leave out a word or two, or try:",
  ],
  byColours: ["颜色和你的图片最接近的", "顏色和你的圖片最接近的", "Closest to the colors of your image"],
  failed: ["没有收到回答", "沒有收到回答", "No answer"],
  failedMore: ["请检查网络, 然后重试。", "請檢查網路, 然後重試。", "Check your connection, then try again."],
  again: ["重试", "重試", "Retry"],
  unreadable: ["这张图片打不开", "這張圖片打不開", "This image can't be read"],
  unreadableMore: ["换一张试试。", "換一張試試。", "Try another one."],
  incognito: ["请在普通标签里使用", "請在普通標籤裡使用", "AI search works in ordinary tabs"],
  incognitoMore: [
    "无痕标签不会把你的问题发给我们的服务器。",
    "無痕標籤不會把你的問題傳給我們的伺服器。",
    "Incognito tabs send none of your questions to our servers.",
  ],
  alsoAdult: ["还有 18+ 内容 · 确认年龄", "還有 18+ 內容 · 確認年齡", "There is 18+ content, too · Confirm your age"],
  adult: ["有 18+ 内容", "有 18+ 內容", "There is 18+ content"],
  adultMore: [
    "可能包含成人内容, 仅供年满 18 岁的用户查看。请填写出生日期。",
    "可能包含成人內容, 僅供年滿 18 歲的使用者查看。請填寫出生日期。",
    "It may contain adult content and is only for users aged 18 or over. Enter your date of birth.",
  ],
  birthday: ["出生日期", "出生日期", "Date of birth"],
  birthdayForm: ["年-月-日", "年-月-日", "YYYY-MM-DD"],
  confirm: ["我已满 18 岁, 确认", "我已滿 18 歲, 確認", "I am 18 or over"],
  underage: ["未满 18 岁, 不能查看。", "未滿 18 歲, 不能查看。", "You must be 18 or over to see it."],
  notConfirmed: ["确认失败, 请重试。", "確認失敗, 請重試。", "That didn't work. Try again."],
  movie: ["电影", "電影", "Movie"],
  series: ["剧集", "劇集", "Series"],
  short: ["短片", "短片", "Clip"],
  anime: ["动画", "動畫", "Anime"],
  novel: ["小说", "小說", "Novel"],
  comic: ["漫画", "漫畫", "Comic"],
  article: ["文章", "文章", "Article"],
  video: ["视频", "影片", "Video"],
};

/** @param {string} name @returns {string | undefined} */
export function text(name) {
  // An unknown name gives undefined instead of an error. That matters for the kind of a title,
  // which comes from the server: "movie" finds its label, while a kind without an entry is dropped
  // from the line of facts by its filter. Checking for own properties keeps inherited names such
  // as "constructor" from passing as texts. Headings have no such filter: the message builder also
  // looks up the name with "More" added, and a missing entry would appear on the page as the word
  // "undefined".
  return Object.hasOwn(texts, name) ? texts[name][column] : undefined;
}

/** Something to begin with. */
export const examples = [
  ["治愈的动画", "療癒的動畫", "Comforting anime"],
  ["自然纪录片", "自然紀錄片", "Nature documentaries"],
  ["适合全家看的电影", "適合全家看的電影", "Films for the whole family"],
].map((example) => example[column]);
