import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { type ValueListenable, ValueNotifier } from "../toolkit/change-notifier.ts";

const foreground = new ValueNotifier(true);

/** Whether the app is in front. What moves or plays by itself pauses while it isn't. */
export const appForeground: ValueListenable<boolean> = foreground;

const hidden = new ValueNotifier(false);

/** Whether nothing of the app can be seen. An app without the focus may still be in sight. */
export const appHidden: ValueListenable<boolean> = hidden;

/** Keeps `appForeground` and `appHidden` true to the lifecycle until the returned function is called. */
export function publishAppForeground(lifecycle: AppLifecycle): () => void {
  const publish = () => {
    foreground.value = lifecycle.state === "resumed";
    hidden.value = !lifecycle.isVisible;
  };
  publish();
  return lifecycle.subscribe(publish);
}
