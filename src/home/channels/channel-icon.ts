/*
 * Chooses the glyph for a channel from the icon name in its data, with a fallback for names that
 * the table lacks.
 */
import type { FeedChannel } from "../../feed/feed-channel.ts";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";

/** By the names that the service uses. */
const icons: Readonly<Record<string, Glyph>> = {
  baby: glyphs.baby,
  "book-open": glyphs.bookOpen,
  cat: glyphs.cat,
  compass: glyphs.compass,
  film: glyphs.film,
  moon: glyphs.moon,
  mountain: glyphs.mountain,
  music: glyphs.music,
  palette: glyphs.palette,
  tv: glyphs.tv,
  utensils: glyphs.utensils,
  zap: glyphs.zap,
};

export function channelIcon({ icon, adult }: FeedChannel): Glyph {
  // Object.hasOwn keeps a name such as "constructor" from finding an inherited property. Null and
  // unknown names give the moon for adult channels, the video glyph for others.
  return icon !== null && Object.hasOwn(icons, icon) ? icons[icon]! : adult ? glyphs.moon : glyphs.video;
}
