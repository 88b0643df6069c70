/*
 * Words the panel about the page in view: a title with a subtitle, the label of an item, and a
 * last line with identity and level. The functions are pure and independent of one another. The
 * kind in the site's status leads the choice of text, and the connection to the kernel matters
 * only for protected sites. Numbers come from the reads counted in the status, where the size of
 * the map means different items, not reads.
 */
import { counted } from "../../base/counted.ts";
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import { type ArmorLabels, type ArmorLevel, type FpItem, identityLabel, levelLabel } from "../armor-vocabulary.ts";
import { type ArmorSiteStatus, handledCount } from "../site-status.ts";

/** What the armor does on a page, in two lines. The first case that holds decides. */
export function sitePanelTitleOf(
  texts: NimbrelPagesLocalizations,
  status: ArmorSiteStatus,
  isConnected: boolean,
  appTitle: string,
): { readonly title: string; readonly subtitle: string } {
  const { kind, host, counts } = status;
  // Has to come before the switch, whose protected case speaks of handled reads. The other kinds
  // read the same with or without a connection, so they aren't held back here.
  if (kind === "protected" && !isConnected) {
    return {
      title: texts.pick(
        "铠甲待命 · 内核接入后生效",
        "鎧甲待命 · 核心接入後生效",
        "Armor on standby · active once the kernel connects",
      ),
      subtitle: texts.pick(
        "设置已存好，接入网页内核后才会处理本站的读取",
        "設定已存好，接入網頁核心後才會處理本站的讀取",
        "Settings are saved; reads on this site will only be handled after the web kernel is connected",
      ),
    };
  }
  // There is no default on purpose of the types: as each case returns, a new kind without a text
  // is an error under strict null checks.
  switch (kind) {
    case "internal":
      return {
        title: texts.pick("内置页", "內建頁", "Built-in page"),
        subtitle: texts.pick(
          `${appTitle}的内置页不读取指纹`,
          `${appTitle}的內建頁不讀取指紋`,
          `${appTitle}'s built-in pages don't read fingerprints`,
        ),
      };
    case "noAddress":
      return {
        title: texts.pick("此页面没有网站地址", "此頁面沒有網站地址", "This page has no site address"),
        subtitle: texts.pick("不涉及指纹读取", "不涉及指紋讀取", "No fingerprint reads involved"),
      };
    case "real":
      return {
        title: texts.pick("真实设备", "真實裝置", "Real device"),
        subtitle: texts.pick(
          "网站读到这台设备的真实特征",
          "網站讀到這臺裝置的真實特徵",
          "Sites read this device's real traits",
        ),
      };
    case "off":
      return {
        title: texts.pick("防护已关闭", "防護已關閉", "Protection is off"),
        subtitle: texts.pick("网站读到真实值", "網站讀到真實值", "Sites read real values"),
      };
    case "allowed":
      return {
        title: texts.pick("本站已放行", "本站已放行", "This site is allowed"),
        subtitle: texts.pick(`${host} 读到真实值`, `${host} 讀到真實值`, `${host} reads real values`),
      };
    case "protected":
      // Without this case a site that has read nothing would be told as "read 0 items · 0
      // handled".
      if (counts.size === 0) {
        return {
          title: texts.pick(
            "已防护 · 本站还没读取指纹",
            "已防護 · 本站還沒讀取指紋",
            "Protected · this site hasn't read any fingerprint yet",
          ),
          subtitle: texts.pick("有读取时会在这里列出", "有讀取時會在這裡列出", "Reads will be listed here"),
        };
      }
      // The two numbers may differ. With canvas read 5 times and the time zone once, the title
      // says 2 items; if the time zone is left real, the subtitle says 1 handled.
      return {
        title: texts.pick(
          `已防护 · 本站读取了 ${counts.size} 项`,
          `已防護 · 本站讀取了 ${counts.size} 項`,
          `Protected · this site read ${counted(counts.size, "item")}`,
        ),
        subtitle: texts.pick(
          `${handledCount(status)} 项已处理`,
          `${handledCount(status)} 項已處理`,
          `${handledCount(status)} handled`,
        ),
      };
  }
}

/** "Camera & microphone: Allowed" would read as if the site might film one: it has only read which ones there are. */
export function panelItemLabel(texts: NimbrelPagesLocalizations, labels: ArmorLabels, item: FpItem): string {
  // Only this item departs from the shared labels, which remain as they are for other places.
  if (item !== "media") return labels.items[item];
  return texts.pick("摄像头与麦克风的名称", "攝影機與麥克風的名稱", "Names of cameras and microphones");
}

/** The identity that the site sees, and the level, which has no meaning for the real device. */
export function sitePanelFooterOf(
  texts: NimbrelPagesLocalizations,
  identity: ArmorIdentity,
  level: ArmorLevel,
  kind: ArmorSiteStatus["kind"],
): string {
  const label = identityLabel(texts, identity);
  const who = texts.pick(`身份：${label}`, `身份：${label}`, `Identity: ${label}`);
  // Goes by the kind of the page's status, not by the kind of the identity, and leaves before a
  // level is worked out.
  if (kind === "real") return who;
  // A fixed identity brings its own values, so naming the level would mislead: "Work" at "strict"
  // ends in "Level: By identity". At "off" the level does count, and its own label is shown.
  const levelText =
    identity.kind === "fixed" && level !== "off"
      ? texts.pick("按身份", "按身份", "By identity")
      : levelLabel(texts, level);
  return who + texts.pick(` · 等级：${levelText}`, ` · 等級：${levelText}`, ` · Level: ${levelText}`);
}
