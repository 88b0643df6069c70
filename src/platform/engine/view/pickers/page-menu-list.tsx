/*
 * Builds the menu for a link, picture or text from what `entriesOf` finds possible, and shows it
 * as a list with the same keys as the option list. An entry carries either the name of an action,
 * which goes back as the answer, or a function that is run here and ends the menu with null.
 * Copying a link, its text or a picture's address is done here; the rest is left to whoever gets
 * the answer.
 */
import { useLayoutEffect, useRef } from "react";
import { writeClipboard } from "../app-clipboard.tsx";
import { pageTexts } from "../page-language.tsx";
import type { PageMenu, PageMenuAction } from "../view-messages.ts";
import type { ViewTexts } from "../view-texts.ts";
import type { Finish } from "./open-picker.tsx";
import { moveInList } from "./option-list.tsx";
import styles from "./pickers.module.css";

type Entry = readonly [text: keyof ViewTexts, action: PageMenuAction | (() => Promise<void>)];

/** What a person can do with the link, the picture or the text under the finger. */
export function PageMenuList({ menu, finish }: { menu: PageMenu; finish: Finish }) {
  const texts = pageTexts();
  const list = useRef<HTMLDivElement>(null);
  // A link goes before the picture inside it. A picture the page has made shows no address.
  const address = menu.link || (isOfPage(menu.picture) ? "" : menu.picture);
  // Gives the arrow keys a row to start from.
  useLayoutEffect(() => list.current!.querySelector("button")?.focus(), []);

  async function run(action: Entry[1]) {
    if (typeof action === "string") return finish({ kind: "menu", action });
    await action();
    finish(null);
  }

  return (
    <>
      {address && <p className={styles.address}>{address}</p>}
      <div ref={list} className={styles.list} role="menu" tabIndex={-1} onKeyDown={moveInList}>
        {entriesOf(menu).map(([text, action]) => (
          <button key={text} type="button" role="menuitem" className={styles.row} onClick={() => run(action)}>
            {texts[text]}
          </button>
        ))}
      </div>
    </>
  );
}

/**
 * The order of the pushes is the order on the screen. Each text may occur only once, as it is also
 * the React key.
 */
export function entriesOf({ link, linkText, picture, selection, editable }: PageMenu): Entry[] {
  const entries: Entry[] = [];
  // Gives back a function, so nothing reaches the clipboard until the entry is pressed.
  const copy = (text: string) => () => writeClipboard({ text, html: "" });
  // A mailto link, for example, can be copied but neither opened nor saved.
  if (link) {
    if (isWeb(link)) entries.push(["openLink", "openLink"]);
    entries.push(["copyLink", copy(link)]);
    if (linkText) entries.push(["copyLinkText", copy(linkText)]);
    if (isWeb(link)) entries.push(["saveLink", "saveLink"]);
  }
  // An empty `picture` fails both tests and adds nothing; a data picture gets only the entry for
  // saving.
  if (isWeb(picture)) entries.push(["openPicture", "openPicture"], ["copyPicture", copy(picture)]);
  if (isWeb(picture) || isOfPage(picture)) entries.push(["savePicture", "savePicture"]);
  // An editable field without a selection offers just paste and select all.
  if (editable && selection) entries.push(["cut", "cut"]);
  if (selection) entries.push(["copy", "copy"]);
  if (editable) entries.push(["paste", "paste"]);
  if (editable || selection) entries.push(["selectAll", "selectAll"]);
  return entries;
}

/** Other addresses (scripts, files, the page's own data) aren't opened for a page. */
function isWeb(url: string): boolean {
  return /^https?:/i.test(url);
}

/** What a page has made itself can be kept, but its address says nothing and leads nowhere. */
function isOfPage(url: string): boolean {
  return /^(blob|data):/i.test(url);
}
