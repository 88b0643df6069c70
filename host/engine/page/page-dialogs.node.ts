import { JsDialog, type JsDialogKind } from "../../../src/platform/engine/engine-messages.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageNavigation } from "./page-navigation.node.ts";
import type { PageTab } from "./page-tab.ts";

const kinds: Record<CdpEvent<"Page.javascriptDialogOpening">["type"], JsDialogKind> = {
  alert: "alert",
  confirm: "confirm",
  prompt: "prompt",
  beforeunload: "beforeUnload",
};

/** Chromium cuts the question at this length, but not the text that its field begins with. */
const LONGEST_TEXT = 10 * 1024;

/** Shows the dialogs of a page in the app; the page stands still until the answer, and no other does. */
export function answerDialogs(target: PageTarget, navigation: PageNavigation, tab: Promise<PageTab>): void {
  const answer = async (session: CdpSession, dialog: CdpEvent<"Page.javascriptDialogOpening">) => {
    const { url, message, defaultPrompt } = dialog;
    const kind = kinds[dialog.type];
    const { id, engineEvents } = await tab;
    const question = new JsDialog({ kind, url, message, defaultText: defaultPrompt ?? "" });
    const result = await engineEvents.onJsDialog(id, question);
    const accept = result?.confirmed ?? kind === "alert";
    // Another load may have closed the dialog meanwhile.
    await session.send("Page.handleJavaScriptDialog", { accept, promptText: result?.text ?? "" }).catch(() => {});
    if (kind === "beforeUnload" && !accept) navigation.abandon();
  };
  target.onSession((session) => {
    session.on("Page.javascriptDialogOpening", (dialog) => {
      // A copy: as long as the dialog is open, a mere part would keep the whole text in memory.
      const defaultPrompt = Buffer.from((dialog.defaultPrompt ?? "").slice(0, LONGEST_TEXT)).toString();
      void answer(session, { ...dialog, defaultPrompt });
    });
  });
}
