import type { ReactNode } from "react";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { DarkArea } from "./dark-area.tsx";
import { driveErrorMessage } from "./drive-error-texts.ts";

/** Opens a page of the drive. What belongs to the private space is dark in light mode too: nobody shall have to wonder. */
export function pushDriveScreen<R = void>(
  context: UiContext,
  name: string,
  content: ReactNode,
  { isPrivate = false }: { isPrivate?: boolean } = {},
): Promise<R | undefined> {
  return pushPage<R>(context, {
    name: `drive/${name}`,
    build: () => (isPrivate ? <DarkArea>{content}</DarkArea> : content),
  });
}

/** Does something that may fail, and says why it did. Whether it went well. */
export async function orToast(context: UiContext, work: () => unknown): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    if (context.mounted) showToast(context, driveErrorMessage(driveLocalizationsOf(context), error));
    return false;
  }
}

/** What every list of the drive says when it can't be read. */
export function useListTexts() {
  const texts = driveLocalizationsOf(useUiContext());
  return {
    errorText: (error: unknown) => driveErrorMessage(texts, error),
    retryLabel: texts.pick("重试", "Retry"),
  };
}
