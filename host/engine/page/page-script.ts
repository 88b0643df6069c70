import type { Protocol } from "devtools-protocol";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { openLink, type PageLink } from "./open-link.injected.ts";

/**
 * The text of a script that runs in the page's own world, before the page's first one. `start` and the functions in
 * `args` come from `.injected.ts` files.
 *
 * Later the page may put functions of its own in the place of all built-in ones, to see what they are given. So `start`
 * fetches whatever it uses when it begins; and the engine trusts nothing that comes from a page's world, since the page
 * may have made it up.
 */
export function pageScript<Args extends readonly unknown[]>(
  signal: string,
  start: (link: PageLink, ...args: Args) => unknown,
  ...args: Args
): string {
  const values = ["link", ...args.map(sourceOf)];
  const link = `(${openLink})(${JSON.stringify(signal)}, "${PRESENCE}-${start.name}")`;
  // Strict functions don't tell the page who has called them, and with what.
  return `"use strict"; ((link) => link && (${start})(${values.join(", ")}))(${link});`;
}

/** Runs a script in all documents that a session comes to from now on, until the returned function is called. */
export function addScript(
  session: CdpSession,
  script: Protocol.Page.AddScriptToEvaluateOnNewDocumentRequest,
): () => void {
  const adding = session.send("Page.addScriptToEvaluateOnNewDocument", script).catch(() => null);
  return async () => {
    const added = await adding;
    if (added) session.send("Page.removeScriptToEvaluateOnNewDocument", added).catch(() => {});
  };
}

function sourceOf(value: unknown): string {
  if (typeof value === "function") return `${value}`;
  if (typeof value !== "object" || value === null || Array.isArray(value)) return JSON.stringify(value);
  return `{ ${Object.entries(value).map(([name, part]) => `${name}: ${sourceOf(part)}`)} }`;
}

/** Part of the event's name by which a script finds out that it runs already, see `openLink`. */
const PRESENCE = crypto.randomUUID();
