/*
 * Gets a picture from the camera or the gallery, shrinks and encodes it as a data address, and
 * hands it to the AI search together with the query. The AI search opens only after the picture is
 * ready, so cancelling or an unreadable file leaves the current page in place. Waiting for the
 * person can outlast the interface, which is why `context.mounted` is checked again after the
 * choice.
 */
import { aiSearchPageUrl } from "../addresses/ai-search-page.ts";
import { extensionOriginOf } from "../addresses/page-kinds.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { encodeBase64 } from "../formats/base64.ts";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { recordSearchSubmission } from "../search/recent-searches.ts";
import type { BrowserPageLink } from "../tabs/browser-page-link.ts";
import { systemClock } from "../toolkit/clock.ts";
import { debugPrint, errorName } from "../toolkit/error-reporter.ts";
import { decodePicture } from "../toolkit/pictures.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { handOffImageToAiSearch } from "./hand-off-image.ts";

type ImageSource = "camera" | "gallery";

/**
 * In pixels, for the longer side.
 */
const MAX_SIDE = 1280;
/**
 * Counts for JPEG and WebP; PNG is lossless and ignores it.
 */
const QUALITY = 0.85;

/** Lets the person take or choose a picture, and shows the AI search what to look for. Whether it has got it. */
export async function searchByImage(page: BrowserPageLink, query: string): Promise<boolean> {
  const { context, tabs } = page;
  const origin = extensionOriginOf(aiSearchPageUrl.value ?? "");
  // Checked before anything is asked, since without an AI search address the picture would have
  // nowhere to go.
  if (origin === null || !context.mounted) return false;
  const source = await chooseSource(context);
  // Follows the choice directly: other waiting in between could use up the press that the file
  // chooser needs.
  const file = source && (await pickImage(source));
  if (!file || !context.mounted) return false;
  let dataAddress: string;
  try {
    dataAddress = await dataAddressOf(file);
  } catch (error) {
    debugPrint(`image search pick failed: ${errorName(error)}`);
    const texts = pagesLocalizationsOf(context);
    const notice = texts.pick(
      "这张图片打不开, 换一张试试",
      "這張圖片打不開, 換一張試試",
      "This image can't be read. Try another one.",
    );
    if (context.mounted) showToast(context, notice, { tone: "error" });
    return false;
  }
  // Has to come before the hand-off, which gets a function for the current tab instead of a tab
  // picked too early.
  await page.openInternalRoute("ai-search", { report: false });
  const isThere = await handOffImageToAiSearch(() => tabs.current, dataAddress, query, systemClock);
  // Only a picture that has arrived counts as a search.
  if (isThere) recordSearchSubmission("ai", false);
  return isThere;
}

function chooseSource(context: UiContext): Promise<ImageSource | undefined> {
  const texts = pagesLocalizationsOf(context);
  return showAdaptiveSheet<ImageSource>(
    context,
    (close) => (
      <>
        <NInfoRow
          icon={glyphs.camera}
          title={texts.pick("拍照", "拍照", "Take a photo")}
          onTap={() => close("camera")}
        />
        <NInfoRow
          icon={glyphs.image}
          title={texts.pick("从相册选", "從相簿選", "Choose from gallery")}
          onTap={() => close("gallery")}
        />
      </>
    ),
    texts.pick("按图片搜片", "按圖片搜片", "Search by image"),
  );
}

/** Must be called while a press is fresh, or the browser shows no chooser. */
function pickImage(source: ImageSource): Promise<File | null> {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = "image/*";
  // Phones open the rear camera then.
  if (source === "camera") input.setAttribute("capture", "environment");
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve(input.files?.[0] ?? null));
    // Without this, closing the chooser would leave the promise pending and `searchByImage` would
    // never return.
    input.addEventListener("cancel", () => resolve(null));
    input.click();
  });
}

/** The picture, not larger than needed, in the format that its name promises. */
async function dataAddressOf(file: File): Promise<string> {
  const image = await decodePicture(file, { width: MAX_SIDE, height: MAX_SIDE });
  // Never above 1, so small pictures aren't enlarged. A decoded 4000 by 3000 gives 0.32 and so
  // 1280 by 960; 800 by 600 stays as it is.
  const scale = Math.min(1, MAX_SIDE / Math.max(image.width, image.height));
  // A very narrow picture could round to 0, and an empty canvas can't be encoded: 5000 by 1
  // becomes 1280 by 1.
  const [width, height] = [image.width, image.height].map((side) => Math.max(1, Math.round(side * scale)));
  const canvas = new OffscreenCanvas(width!, height!);
  canvas.getContext("2d")!.drawImage(image, 0, 0, width!, height!);
  // Frees the decoded pixels early; the sizes had to be read before this.
  image.close();
  const type = imageTypeOf(file.name);
  const blob = await canvas.convertToBlob({ type, quality: QUALITY });
  return `data:${type};base64,${encodeBase64(new Uint8Array(await blob.arrayBuffer()))}`;
}

/**
 * `Photo.PNG` gives `image/png`, while `a.jpg`, `a.gif` and a name without an ending all give
 * `image/jpeg`. The canvas encodes anew, so the source format needn't match.
 */
function imageTypeOf(name: string): string {
  const [, ending] = /\.(png|webp)$/.exec(name.toLowerCase()) ?? [];
  return `image/${ending ?? "jpeg"}`;
}
