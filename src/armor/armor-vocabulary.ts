import type { NimbrelPagesLocalizations } from "../base/localizations.ts";

/**
 * The words of the whole armor. They are stored and sent by name, and their order counts: whatever is listed by item,
 * on a screen or in a file, stands in the order of `fpItems`.
 */

/** The traits of a device that the armor protects. */
export const fpItems = [
  ...(["canvas", "webgl", "audio", "fonts", "screen", "hw"] as const),
  ...(["tz", "lang", "rtc", "media", "hints", "ua"] as const),
] as const;
export type FpItem = (typeof fpItems)[number];

/** What a site gets to read: `noise` disturbs it, `unify` gives the identity's value, `pass` the real one. */
export const fpModes = ["noise", "unify", "pass"] as const;
export type FpMode = (typeof fpModes)[number];

export const armorLevels = ["off", "standard", "strict"] as const;
export type ArmorLevel = (typeof armorLevels)[number];

/** `auto` and `real` are built in, `fixed` ones are devices that a person has had made up. */
export const fpIdentityKinds = ["auto", "fixed", "real"] as const;
export type FpIdentityKind = (typeof fpIdentityKinds)[number];

/** What can happen to an identity. */
export const armorChangeKinds = ["created", "reforged", "renamed"] as const;
export type ArmorChangeKind = (typeof armorChangeKinds)[number];

/** How the armor stands to the page in front: `internal` ones are the app's own, `real` shows them the real device. */
export type ArmorSiteKind = "internal" | "noAddress" | "off" | "real" | "allowed" | "protected";

/** How fully the armor is worn: `std` at the standard level, `strict` closed, `off` and `real` taken off. */
export type ArmorStance = "std" | "strict" | "off" | "real";

export function armorStanceFor(
  identity: { readonly kind: FpIdentityKind },
  level: ArmorLevel,
  isAllowed = false,
): ArmorStance {
  if (identity.kind === "real") return "real";
  if (level === "off" || isAllowed) return "off";
  return identity.kind === "fixed" || level === "strict" ? "strict" : "std";
}

/** A text in simplified Chinese, traditional Chinese and English. */
type Label = readonly [string, string, string];

const itemLabels: Readonly<Record<FpItem, Label>> = {
  canvas: ["Canvas 画布", "Canvas 畫布", "Canvas"],
  webgl: ["WebGL 显卡", "WebGL 顯示卡", "WebGL graphics"],
  audio: ["音频", "音訊", "Audio"],
  fonts: ["字体", "字型", "Fonts"],
  screen: ["屏幕", "螢幕", "Screen"],
  hw: ["硬件", "硬體", "Hardware"],
  tz: ["时区", "時區", "Time zone"],
  lang: ["语言", "語言", "Language"],
  rtc: ["WebRTC 网络", "WebRTC 網路", "WebRTC network"],
  media: ["摄像头与麦克风", "攝像頭與麥克風", "Camera & microphone"],
  hints: ["客户端提示", "客戶端提示", "Client hints"],
  ua: ["浏览器标识", "瀏覽器標識", "Browser identity"],
};

const modeLabels: Readonly<Record<FpMode, Label>> = {
  noise: ["加噪", "加噪", "Noise"],
  unify: ["统一", "統一", "Unify"],
  pass: ["放行", "放行", "Allow"],
};

const resultLabels: Readonly<Record<FpMode, Label>> = {
  noise: ["已加噪", "已加噪", "Noised"],
  unify: ["已统一", "已統一", "Unified"],
  pass: ["已放行", "已放行", "Allowed"],
};

const levelLabels: Readonly<Record<ArmorLevel, Label>> = {
  off: ["关闭", "關閉", "Off"],
  standard: ["标准", "標準", "Standard"],
  strict: ["严格", "嚴格", "Strict"],
};

export function levelLabel(texts: NimbrelPagesLocalizations, level: ArmorLevel): string {
  return texts.pick(...levelLabels[level]);
}

export function identityLabel(
  texts: NimbrelPagesLocalizations,
  identity: { readonly kind: FpIdentityKind; readonly name: string },
): string {
  if (identity.kind === "fixed") return identity.name;
  return identity.kind === "auto"
    ? texts.pick("自动", "自動", "Auto")
    : texts.pick("真实设备", "真實裝置", "Real device");
}

export interface ArmorLabels {
  readonly items: Readonly<Record<FpItem, string>>;
  /** What is done with a read. */
  readonly modes: Readonly<Record<FpMode, string>>;
  /** What has been done with one; the same as `modes` while the engine reports no reads. */
  readonly results: Readonly<Record<FpMode, string>>;
}

export function armorLabelsOf(texts: NimbrelPagesLocalizations, isConnected: boolean): ArmorLabels {
  const all = <Name extends string>(labels: Readonly<Record<Name, Label>>) =>
    Object.fromEntries(Object.entries<Label>(labels).map(([name, label]) => [name, texts.pick(...label)])) as Record<
      Name,
      string
    >;
  return { items: all(itemLabels), modes: all(modeLabels), results: all(isConnected ? resultLabels : modeLabels) };
}
