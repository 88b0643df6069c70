import { randomUUID } from "node:crypto";
import type { PageTarget } from "../chromium/page-target.node.ts";
import type { PageFrame, PageFrames } from "./page-frames.node.ts";
import type { PageNavigation } from "./page-navigation.node.ts";
import type { PageTab } from "./page-tab.ts";
import { tellAddresses } from "./tell-addresses.injected.ts";
import { watchHead } from "./watch-head.injected.ts";

interface IconLink {
  readonly url: string;
  /** "image/png", or nothing. */
  readonly type: string;
  /** "32x32 64x64", "any" or nothing. */
  readonly sizes: string;
}

/** Tabs and lists show icons at this size; on most phones that is 32 points. */
const WANTED_SIZE = 96;
/** The app takes no larger icon. */
const LARGEST_ICON = 512 * 1024;

/** The event by which sandboxed documents tell of new addresses. Pages can't guess its name, and so not listen. */
const MOVED = randomUUID();

/**
 * Follows what the head of a page's document says: its title and its icon. Documents whose titles and addresses would
 * keep Chromium from everything else have to wait.
 */
export function followHead(
  target: PageTarget,
  frames: PageFrames,
  navigation: PageNavigation,
  tab: Promise<PageTab>,
): void {
  /** The icon that was told last, and of which document. */
  let told = "";

  const takeIcon = async (links: readonly IconLink[], frame: PageFrame) => {
    const url = chooseIcon(links) ?? (/^https?:/.test(frame.url) ? new URL("/favicon.ico", frame.url).href : null);
    const key = `${frame.world} ${frame.url} ${url}`;
    if (!url || key === told) return;
    told = key;
    const icon = await loadIcon(frames, frame, url);
    const { events } = await tab;
    // The next page may have come meanwhile, or another icon.
    if (!icon?.length || icon.length > LARGEST_ICON || told !== key) return;
    events.onSiteIcon(frame.url, url, icon);
  };
  target.onSession((session) => {
    session.post("Page.addScriptToEvaluateOnNewDocument", { source: `"use strict"; (${tellAddresses})("${MOVED}")` });
  });
  const hear = (text: string, frame: PageFrame) => {
    if (frame.parentId !== null) return;
    // Chromium tells of a new address, but not of a new title.
    void navigation.look();
    void takeIcon(JSON.parse(text) as IconLink[], frame);
  };
  frames.addAgent("head", watchHead, hear, MOVED);
}

/** The page loads the picture, with its own rights, and Chromium hands over the bytes. */
async function loadIcon(frames: PageFrames, frame: PageFrame, url: string): Promise<Uint8Array | null> {
  // Chromium loads the icon for itself at the same time, and may then know nothing of the page's own picture.
  for (let tries = 0; tries < 3; tries++) {
    if (!(await frames.ask(frame, `head.load(${JSON.stringify(url)})`))) return null;
    const resource = await frame.session.send("Page.getResourceContent", { frameId: frame.id, url }).catch(() => null);
    if (resource) return new Uint8Array(Buffer.from(resource.content, resource.base64Encoded ? "base64" : "utf8"));
  }
  return null;
}

/** The address of the smallest icon that is large enough, else of the largest. */
function chooseIcon(links: readonly IconLink[]): string | null {
  const sized = links
    .filter((link) => !isVectorGraphic(link))
    .map(({ url, sizes }) => {
      const widths = sizes.split(/\s+/).map((size) => (/^any$/i.test(size) ? WANTED_SIZE : Number.parseInt(size, 10)));
      // An icon without a size is most likely one of the old small ones.
      return { url, size: Math.max(16, ...widths.filter((width) => width > 0)) };
    });
  sized.sort((a, b) => a.size - b.size);
  return (sized.find(({ size }) => size >= WANTED_SIZE) ?? sized.at(-1))?.url ?? null;
}

/**
 * The app takes no vector graphic as an icon. Most sites that offer one have another picture beside it, or at the usual
 * place.
 */
function isVectorGraphic({ url, type }: IconLink): boolean {
  return /^image\/svg/i.test(type) || /^data:image\/svg|^[^?#]*\.svg([?#]|$)/i.test(url);
}
