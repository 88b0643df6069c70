import { appServices } from "../data/app-services.ts";
import { NPictureTile, type PictureTileLook } from "../kit/content/tiles/picture-tile.tsx";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type PictureSource, pictureAt } from "../toolkit/picture-cache.ts";
import { useSelected } from "../toolkit/use-value.ts";

const noIcons = new ChangeNotifier();

/**
 * The icon of a site on a tile, if it is stored already. It isn't loaded: a list must not tell sites who looks at it.
 */
export function SiteIcon({ url, ...look }: PictureTileLook & { url: string }) {
  const favicons = appServices()?.favicons;
  useSelected(favicons ?? noIcons, () => favicons?.iconAddressFor(url));
  return <NPictureTile picture={siteIconOf(url)} {...look} />;
}

/** The stored icon of a site; null when there is none. */
export function siteIconOf(url: string): PictureSource | null {
  const address = appServices()?.favicons?.iconAddressFor(url) ?? null;
  return address === null ? null : pictureAt(address);
}
