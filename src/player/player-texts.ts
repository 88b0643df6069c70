/*
 * Holds the player's words in three languages and picks the one for a component's context. The
 * tables are plain data; `PlayerTexts` looks an entry up and passes it through `#pick`, the single
 * place where the language matters. For errors `failureOf` first chooses a pair of title and
 * message, so both tell of the same failure.
 */
import { type NimbrelPlayerLocalizations, playerLocalizationsOf } from "../base/localizations.ts";
import { LIBRARY_MISSING } from "../platform/media/media-player.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { PlayerError } from "./player-error.ts";
import type { PlayerNotice } from "./player-view-state.ts";

/**
 * The order counts: `#pick` hands the three over by position, so swapped entries would pass the
 * type check and show the wrong language.
 */
type Text = readonly [simplified: string, traditional: string, english: string];

/**
 * `satisfies` checks that each entry has three strings and still keeps the exact keys, so `of`
 * refuses a name that isn't in the table.
 */
const texts = {
  back: ["返回", "返回", "Back"],
  loading: ["加载中", "載入中", "Loading"],
  play: ["播放", "播放", "Play"],
  pause: ["暂停", "暫停", "Pause"],
  stepBack: ["后退 10 秒", "後退 10 秒", "Back 10 seconds"],
  stepForward: ["前进 10 秒", "前進 10 秒", "Forward 10 seconds"],
  progress: ["播放进度", "播放進度", "Playback progress"],
  lock: ["锁定", "鎖定", "Lock"],
  unlock: ["解锁", "解鎖", "Unlock"],
  previousEpisode: ["上一集", "上一集", "Previous episode"],
  nextEpisode: ["下一集", "下一集", "Next episode"],
  episodes: ["选集", "選集", "Episodes"],
  speed: ["播放速度", "播放速度", "Playback speed"],
  tracks: ["音轨和字幕", "音軌和字幕", "Audio and subtitles"],
  audio: ["音轨", "音軌", "Audio"],
  subtitles: ["字幕", "字幕", "Subtitles"],
  off: ["关闭", "關閉", "Off"],
  track: ["轨道", "軌道", "Track"],
  normalSpeed: ["1.0x（正常）", "1.0x（正常）", "1.0x (normal)"],
  fullScreen: ["全屏", "全屏", "Full screen"],
  exitFullScreen: ["退出全屏", "退出全屏", "Exit full screen"],
  finished: ["播放完了", "播放完了", "Finished"],
  playAgain: ["重新播放", "重新播放", "Play again"],
  startOver: ["从头播放", "從頭播放", "Start over"],
  retry: ["重试", "重試", "Retry"],
  offline: [
    "网络已断开，恢复后自动接着播",
    "網路已斷開，恢復後自動接著播",
    "You're offline. Playback resumes when you're back online.",
  ],
} as const satisfies Readonly<Record<string, Text>>;

/**
 * Keyed by `PlayerNotice`, so a new notice without a text here fails the type check.
 */
const notices: Readonly<Record<PlayerNotice, Text>> = {
  notPlayable: ["暂时放不了", "暫時放不了", "This can't be played right now"],
  episodeNotPlayable: ["这一集暂时放不了", "這一集暫時放不了", "This episode can't be played right now"],
  noSound: ["没有找到声音输出设备", "沒有找到聲音輸出裝置", "No sound output was found"],
};

/** What happened, and what can be said to it. */
type Failure = readonly [title: Text, message: Text];

const goneFile: Failure = [
  ["找不到这个文件", "找不到這個檔案", "Can't find this file"],
  ["它可能已被移动或删除。", "它可能已被移動或刪除。", "It may have been moved or deleted."],
];
const goneVideo: Failure = [
  ["无法获取这个视频", "無法獲取這個影片", "Can't get this video"],
  ["它可能已失效，或需要先登录。", "它可能已失效，或需要先登入。", "It may be gone, or you may need to sign in."],
];
const noPicture: Failure = [
  ["播放器无法显示画面", "播放器無法顯示畫面", "The player can't show the picture"],
  [
    "这台设备暂时显示不了这个视频的画面, 可以换个方式打开, 或重启应用后再试。",
    "這臺裝置暫時顯示不了這個影片的畫面, 可以換個方式開啟, 或重啟應用後再試。",
    "This device can't display the video right now. Try opening it another way, or restart the app.",
  ],
];
const noNetwork: Failure = [
  ["网络连接失败", "網路連線失敗", "Network connection failed"],
  ["请检查网络后重试。", "請檢查網路後重試。", "Check your network and try again."],
];
const noFormat: Failure = [
  ["无法播放这个文件", "無法播放這個檔案", "Can't play this file"],
  ["不支持这种视频格式。", "不支援這種影片格式。", "This video format isn't supported."],
];
const noLibrary: Failure = [
  ["还不能播放视频", "還不能播放影片", "Videos can't be played yet"],
  [
    "这台电脑上没有 libmpv, 安装后再试。",
    "這臺電腦上沒有 libmpv, 安裝後再試。",
    "libmpv is missing on this computer. Install it, then try again.",
  ],
];

/**
 * The missing library is known by its message and comes first, whatever kind the error has.
 * `isFile` matters only when the source is gone. What no case matches, a null error included, ends
 * as `noFormat`.
 */
function failureOf(error: PlayerError | null, isFile: boolean): Failure {
  if (error?.message === LIBRARY_MISSING) return noLibrary;
  if (error?.kind === "sourceGone") return isFile ? goneFile : goneVideo;
  if (error?.kind === "render") return noPicture;
  return error?.kind === "network" ? noNetwork : noFormat;
}

/** The player's texts in the language around a component. */
export class PlayerTexts {
  readonly #localizations: NimbrelPlayerLocalizations;

  constructor(context: UiContext) {
    // Taken once, so one instance serves the context it was made with.
    this.#localizations = playerLocalizationsOf(context);
  }

  of(name: keyof typeof texts): string {
    return this.#pick(texts[name]);
  }

  notice(notice: PlayerNotice): string {
    return this.#pick(notices[notice]);
  }

  /**
   * `time` must already be formatted: "12:30" gives "Resumed from 12:30".
   */
  resumedFrom(time: string): string {
    return this.#pick([`已从 ${time} 继续`, `已從 ${time} 繼續`, `Resumed from ${time}`]);
  }

  failure(error: PlayerError | null, isFile: boolean): { title: string; message: string } {
    const [title, message] = failureOf(error, isFile);
    return { title: this.#pick(title), message: this.#pick(message) };
  }

  #pick(text: Text): string {
    // The cast only drops `readonly` for the type checker; nothing is converted at run time.
    return this.#localizations.pick(...(text as [string, string, string]));
  }
}
