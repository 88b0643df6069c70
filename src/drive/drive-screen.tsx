import type { ReactNode } from "react";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { DarkArea } from "./dark-area.tsx";
import { driveErrorMessage } from "./drive-error-texts.ts";
import styles from "./drive-screen.module.css";

/** Opens a page of the drive. Those of the private space are dark in light mode, too, so that nobody mixes them up. */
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

/** Closes what was opened from a page, at once: what it shows must not be seen on its way out. */
export function closePagesAbove({ route, navigator }: UiContext): void {
  const own = route ? navigator.routes.indexOf(route) : -1;
  if (own >= 0) for (const above of navigator.routes.slice(own + 1).reverse()) navigator.remove(above);
}

/** A page of the drive. The sky belongs to its head: what stands below stands on a calm ground. */
export function DriveScaffold(props: { title: string; actions?: ReactNode; isWide?: boolean; children: ReactNode }) {
  const { title, actions, isWide = false, children } = props;
  return (
    <NPageScaffold title={title} actions={actions}>
      <div className={`${styles.ground} ${isWide ? "" : styles.column}`}>{children}</div>
    </NPageScaffold>
  );
}

/** Does something that may fail, and then shows why. Answers whether it succeeded. */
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
