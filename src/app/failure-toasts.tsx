import { useEffect } from "react";
import { ApiException, NO_REPLY } from "../backend/api-exception.ts";
import { failureNotice } from "../base/failure-notice.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { showToastInFront } from "../kit/overlays/toasts.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";

/** Says over the front screen that something the person has asked for has failed. */
export function FailureToasts() {
  const context = useUiContext();
  useEffect(
    () =>
      failureNotice.install((error) => {
        const text = failureText(pagesLocalizationsOf(context), error);
        if (text !== null) showToastInFront(context, text, { tone: "error" });
      }),
    [context],
  );
  return null;
}

/** With the reason where the person can do something about it. Null for what was given up on purpose. */
function failureText(texts: NimbrelPagesLocalizations, error: unknown): string | null {
  if (error instanceof ApiException && error.code === NO_REPLY) return reasons.offline(texts);
  const { code, kind, name } = (error ?? {}) as { code?: unknown; kind?: unknown; name?: unknown };
  for (const word of [code, kind, name]) {
    if (typeof word === "string" && Object.hasOwn(reasonOf, word)) return reasons[reasonOf[word]!](texts);
  }
  return texts.pick("操作失败, 请重试", "操作失敗, 請重試", "That didn't work. Try again");
}

const reasons = {
  full: (texts: NimbrelPagesLocalizations) =>
    texts.pick(
      "存储空间已满, 请清理后再试",
      "儲存空間已滿, 請清理後再試",
      "No space left on this device. Free up some and try again",
    ),
  offline: (texts: NimbrelPagesLocalizations) =>
    texts.pick("网络连接失败, 请检查网络", "網路連線失敗, 請檢查網路", "Network error. Check your connection"),
  givenUp: () => null,
};

/** By what errors of the app's parts are told apart: their code, kind or name. */
const reasonOf: Readonly<Record<string, keyof typeof reasons>> = {
  noSpace: "full",
  unreachable: "offline",
  network: "offline",
  timeout: "offline",
  aborted: "givenUp",
  cancelled: "givenUp",
  AbortError: "givenUp",
  DownloadAborted: "givenUp",
};
