/*
 * Tells the app which slots may show ads, plays the partner who fills them, and serves some of the
 * pictures. The placements and the ads are fixed tables joined by slot name: a slot in the first
 * needs a key in the second, or the partner refuses it. Turning a slot off changes only the
 * placements; the partner still answers for it.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { CloudError } from "./cloud-error.ts";
import { CloudReply, type Subject } from "./subject.node.ts";

/** An account with this username sees no ads. */
export const AD_FREE_USERNAME = "adfree";

/** Where ads may stand. Raise the revision with every change. */
const placements = {
  revision: 1,
  placements: [
    { slot: "newtab.sites", source: "brand", enabled: true },
    { slot: "home.feed", source: "brand", enabled: true, daily_cap: 20 },
    { slot: "home.banner", source: "brand", enabled: false },
    { slot: "content.player", source: "brand", enabled: true, daily_cap: 10 },
  ],
};

/**
 * An ad as it is kept here. The partner's answer replaces the page and the picture with full
 * addresses.
 */
interface PartnerAd {
  readonly id: string;
  readonly title: string;
  readonly description?: string;
  /** A file below "/media/". */
  readonly picture?: string;
  readonly page: "tea" | "crane" | "camp";
}

/** The same for everybody: the partner isn't told which language somebody reads. */
const ads: Readonly<Record<string, readonly PartnerAd[]>> = {
  "newtab.sites": [
    { id: "tea-tile", title: "Cloud Tea", picture: "ads/tea.webp", page: "tea" },
    { id: "crane-tile", title: "Papercrane", picture: "ads/crane.webp", page: "crane" },
  ],
  "home.feed": [{ id: "tea-card", title: "Cloud Tea 云朵茶铺", page: "tea" }],
  "home.banner": [
    { id: "camp-card", title: "Moonridge 山月营地", picture: "feed/pictures/camp-wide.webp", page: "camp" },
  ],
  "content.player": [
    {
      id: "camp-row",
      title: "Moonridge 山月营地",
      description: "A tent, a lantern, and nobody who wants anything from you",
      picture: "feed/pictures/camp-wide.webp",
      page: "camp",
    },
  ],
};

/** Which slots of the app have ads, and the partner who sells them: all products are made up. */
export const adPlacements: Subject = (cloud) => ({
  "GET /api/v1/ads/placements": () => placements,
  "GET /partner/ads": ({ query }) => {
    const slot = query.get("slot") ?? "";
    // Without a limit one ad is sent. "abc" gives NaN, an empty limit gives 0, and both are
    // refused like 2.5.
    const count = Number(query.get("limit") ?? 1);
    // Looks at own keys only, so a slot called "toString" isn't found on the prototype.
    if (!Object.hasOwn(ads, slot) || !Number.isInteger(count) || count < 1) throw new CloudError("bad_request");
    // A limit above the supply gives what there is: 5 for "newtab.sites" gives two ads. Without a
    // picture the image address is undefined and the media type is "text".
    return {
      requestId: `${slot} ${cloud.now()}`,
      slot: { code: slot, page: slot === "content.player" ? "player" : "new_tab", name: slot },
      items: ads[slot]!.slice(0, count).map(({ page, picture, ...ad }) => ({
        ...ad,
        imageUrl: picture && cloud.mediaAddress(`/media/${picture}`),
        actionKind: "url",
        actionTarget: cloud.mediaAddress(`/media/pages/${page}`),
        mediaType: picture ? "image" : "text",
        creativeId: ad.id,
        adType: slot,
      })),
    };
  },
  "GET /media/ads/:file": async ({ params }) => {
    const file = params.file!;
    // Lower-case letters and the ending only: "tea.webp" passes, while a slash or a second dot
    // doesn't, which keeps the path inside the "ads" directory.
    if (!/^[a-z]+\.webp$/.test(file)) throw new CloudError("not_found");
    // Whatever the reason a file can't be read, the answer is "not_found".
    const body = await readFile(path.join(import.meta.dirname, "ads", file)).catch(() => {
      throw new CloudError("not_found");
    });
    return new CloudReply(200, { headers: { "Content-Type": "image/webp", "Cache-Control": "max-age=86400" }, body });
  },
});
