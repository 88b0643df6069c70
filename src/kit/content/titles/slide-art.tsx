import { deviceFacts } from "../../../toolkit/device-facts.ts";
import type { PictureSize } from "../../../toolkit/picture-cache.ts";
import { useSelected } from "../../../toolkit/use-value.ts";
import { BlurredBackdrop } from "./blurred-backdrop.tsx";
import { NCoverImage, NFadingPicture } from "./cover-image.tsx";
import { bannerUpscale, type HeroSlide, pickBannerImage, TOLERATED_UPSCALE } from "./hero-slide.ts";
import styles from "./slide-art.module.css";
import { NTitleCover } from "./title-cover.tsx";

/** How much larger than the box a slide is drawn at first. */
const ZOOM = 1.08;

/**
 * The picture of a slide. One that is too small or too narrow for the box is shown whole, over a blurred copy of
 * itself. While a preview stands beside it (`behindPreview`), only the blurred copy is shown.
 */
export function SlideArt(props: { slide: HeroSlide; box: PictureSize; wide: boolean; behindPreview: boolean }) {
  const { slide, box, wide, behindPreview } = props;
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const banner = pickBannerImage(slide.images ?? [], box, pixelRatio);
  const source = banner?.image ?? slide.image ?? null;
  const fallback = <NTitleCover title={slide.title} showText={false} />;
  if (source === null) return fallback;
  const covers = banner ? bannerUpscale(banner, box, pixelRatio)! <= TOLERATED_UPSCALE : !wide;
  const isAside = wide && behindPreview;
  if (covers && !wide) return <NCoverImage source={source} scale={ZOOM} fallback={fallback} />;

  const width = banner ? banner.width : slide.imageWidth;
  const height = banner ? banner.height : slide.imageHeight;
  const scale = Math.min(box.width / width!, box.height / height!, TOLERATED_UPSCALE / pixelRatio);
  const isSized = (width ?? 0) >= 1 && (height ?? 0) >= 1;
  const size = isSized ? { width: width! * scale, height: height! * scale } : box;
  // The edges of the picture fade into the blurred copy.
  const fades = `${size.width < box.width - 1 ? styles.fadesAside : ""} ${size.height < box.height - 1 ? styles.fadesAbove : ""}`;
  return (
    <>
      {(!covers || isAside) && <BlurredBackdrop source={source} box={box} />}
      <span className={`${styles.picture} ${isAside ? styles.hidden : ""}`}>
        {covers ? (
          <NCoverImage source={source} scale={ZOOM} fallback={fallback} />
        ) : (
          <span className={`${styles.whole} ${fades}`} style={size}>
            <NFadingPicture source={source} whole fallback={fallback} />
          </span>
        )}
      </span>
    </>
  );
}
