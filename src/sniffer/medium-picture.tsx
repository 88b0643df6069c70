import { NListRow } from "../kit/content/rows/file-thumbnail.tsx";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import styles from "./medium-picture.module.css";
import { durationTextOf } from "./medium-texts.ts";
import type { ShownMedium } from "./page-question.ts";
import { type SniffedItem, sniffClassOf } from "./sniffed-item.ts";

/** What a medium looks like, with its length. */
export function MediumPicture(props: { item: SniffedItem; picture: PictureSource | null; width: number }) {
  const { item, picture, width } = props;
  return (
    <span className={styles.picture} style={{ width }}>
      <NListRow
        kind={sniffClassOf(item) === "audio" ? "audio" : "video"}
        picture={picture}
        aspectRatio={16 / 9}
        durationLabel={durationTextOf(useUiContext(), item)}
      />
    </span>
  );
}

let pagesSeen = 0;

/** What a tab's page looks like now. */
export function pictureOfPage(tab: BrowserTab): PictureSource {
  const captured = tab.captureThumbnail();
  captured.catch(() => {});
  return {
    key: `found media ${++pagesSeen}`,
    async read() {
      const bytes = await captured;
      if (!bytes) throw new Error("the page has no picture");
      return new Blob([new Uint8Array(bytes)]);
    },
  };
}

/**
 * The part of the page's picture that a player takes: nothing more has to be asked of the site. Null when too little of
 * it is to be seen.
 */
export function pictureInPage(page: PictureSource, { box }: ShownMedium): PictureSource | null {
  const [left, top] = [Math.max(box.x, 0), Math.max(box.y, 0)];
  const [width, height] = [Math.min(box.x + box.width, 1) - left, Math.min(box.y + box.height, 1) - top];
  if (!(width * height >= (box.width * box.height) / 2 && width > 0.1)) return null;
  return {
    key: `${page.key} ${[left, top, width, height].map((part) => part.toFixed(3))}`,
    async read(signal) {
      const whole = await createImageBitmap(await page.read(signal));
      const canvas = new OffscreenCanvas(Math.ceil(width * whole.width), Math.ceil(height * whole.height));
      canvas.getContext("2d")!.drawImage(whole, -left * whole.width, -top * whole.height);
      whole.close();
      return canvas.convertToBlob();
    },
  };
}
