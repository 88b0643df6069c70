import { JsDialog, type JsDialogKind } from "../../../src/platform/engine/engine-messages.ts";
import type { CdpEvent, CdpSession } from "../chromium/cdp-connection.node.ts";
import type { TabPage } from "./tab-page.node.ts";

const kinds: Record<CdpEvent<"Page.javascriptDialogOpening">["type"], JsDialogKind> = {
  alert: "alert",
  confirm: "confirm",
  prompt: "prompt",
  beforeunload: "beforeUnload",
};

/** Shows the dialogs of a page in the app; the page stands still until the answer, and no other does. */
export function answerDialogs(page: TabPage): void {
  page.target.onSession((session) => {
    session.on("Page.javascriptDialogOpening", (dialog) => void ask(page, session, dialog));
  });
}

async function ask(page: TabPage, session: CdpSession, dialog: CdpEvent<"Page.javascriptDialogOpening">) {
  const { url, message, defaultPrompt } = dialog;
  const kind = kinds[dialog.type];
  const tab = await page.tab;
  const answer = await tab.run.events.onJsDialog(
    tab.id,
    new JsDialog({ kind, url, message, defaultText: defaultPrompt ?? "" }),
  );
  const accept = answer?.confirmed ?? kind === "alert";
  // Another load may have closed the dialog meanwhile.
  await session.send("Page.handleJavaScriptDialog", { accept, promptText: answer?.text ?? "" }).catch(() => {});
  if (kind === "beforeUnload" && !accept) page.navigation.abandon();
}
