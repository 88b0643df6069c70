import { appServices } from "../data/app-services.ts";
import { NPictureTile, type PictureTileLook } from "../kit/content/tiles/picture-tile.tsx";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type PictureSource, pictureAt } from "../toolkit/picture-cache.ts";
import { useSelected } from "../toolkit/use-value.ts";

const noIcons = new ChangeNotifier();

/** The icon of a site on a tile, if it is here already: looking at a list must not tell the sites that somebody does. */
export function SiteIcon({ url, ...look }: PictureTileLook & { url: string }) {
  const favicons = appServices()?.favicons;
  useSelected(favicons ?? noIcons, () => favicons?.iconAddressFor(url));
  return <NPictureTile picture={siteIconOf(url)} {...look} />;
}

/** The icon of a site as far as it is here. */
export function siteIconOf(url: string): PictureSource | null {
  const address = appServices()?.favicons?.iconAddressFor(url) ?? null;
  return address === null ? null : pictureAt(address);
}
