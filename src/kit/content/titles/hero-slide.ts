import type { PictureSize, PictureSource } from "../../../toolkit/picture-cache.ts";

/** One of several forms of a slide's picture, with its size in pixels where that is known. */
export interface HeroSlideImage {
  readonly image: PictureSource;
  readonly width?: number | null;
  readonly height?: number | null;
}

/** What a carousel shows of one title. */
export interface HeroSlide {
  readonly title: string;
  /** A small line above the title. */
  readonly eyebrow?: string | null;
  readonly badge?: string | null;
  readonly rating?: string | null;
  readonly subtitle?: string | null;
  readonly image?: PictureSource | null;
  readonly imageWidth?: number | null;
  readonly imageHeight?: number | null;
  readonly images?: readonly HeroSlideImage[];
  readonly hasPreview?: boolean;
  /** Width to height of the preview's video. */
  readonly previewAspect?: number | null;
}

/** By how much a picture may be enlarged before it looks poor. */
export const TOLERATED_UPSCALE = 1.05;

/** The smallest picture that is large enough for the box, else the largest there is. */
export function pickBannerImage(
  images: readonly HeroSlideImage[],
  box: PictureSize,
  pixelRatio: number,
): HeroSlideImage | null {
  const sized = images.filter(({ width, height }) => (width ?? 0) >= 1 && (height ?? 0) >= 1);
  const area = ({ width, height }: HeroSlideImage) => width! * height!;
  const large = sized.filter((image) => bannerUpscale(image, box, pixelRatio)! <= TOLERATED_UPSCALE);
  const better = (a: HeroSlideImage, b: HeroSlideImage) => (large.length > 0 ? area(b) < area(a) : area(b) > area(a));
  return (large.length > 0 ? large : sized).reduce<HeroSlideImage | null>(
    (best, image) => (best === null || better(best, image) ? image : best),
    null,
  );
}

/** How much the picture is enlarged when it covers the box. */
export function bannerUpscale({ width, height }: HeroSlideImage, box: PictureSize, pixelRatio: number): number | null {
  if (!width || !height || width < 0 || height < 0) return null;
  return Math.max((box.width * pixelRatio) / width, (box.height * pixelRatio) / height);
}

/** Whether two lists show the same titles with the same pictures. */
export function slidesEqual(a: readonly HeroSlide[], b: readonly HeroSlide[]): boolean {
  return (
    a.length === b.length && a.every(({ title, image }, i) => title === b[i]!.title && image?.key === b[i]!.image?.key)
  );
}
