import { pagesLocalizationsOf } from "../base/localizations.ts";
import type { UiContext } from "../toolkit/ui-context.ts";

/** What the kit's own controls are called where the caller gives them no name. */
interface ControlLabels {
  readonly ok: string;
  readonly cancel: string;
  readonly close: string;
  readonly back: string;
  readonly dismiss: string;
  readonly search: string;
  readonly refresh: string;
  readonly previousPage: string;
  readonly nextPage: string;
  /** Names a sheet without a title to people who can't see it. */
  readonly options: string;
}

const simplified: ControlLabels = {
  ok: "确定",
  cancel: "取消",
  close: "关闭",
  back: "返回",
  dismiss: "关闭",
  search: "搜索",
  refresh: "刷新",
  previousPage: "上一页",
  nextPage: "下一页",
  options: "选项",
};
const traditional: ControlLabels = {
  ok: "確定",
  cancel: "取消",
  close: "關閉",
  back: "返回",
  dismiss: "關閉",
  search: "搜尋",
  refresh: "重新整理",
  previousPage: "上一頁",
  nextPage: "下一頁",
  options: "選項",
};
const english: ControlLabels = {
  ok: "OK",
  cancel: "Cancel",
  close: "Close",
  back: "Back",
  dismiss: "Dismiss",
  search: "Search",
  refresh: "Refresh",
  previousPage: "Previous page",
  nextPage: "Next page",
  options: "Options",
};

export function controlLabelsOf(context: UiContext): ControlLabels {
  return pagesLocalizationsOf(context).pick(simplified, traditional, english);
}
