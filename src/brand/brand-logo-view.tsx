/*
 * Draws the brand's mark: the CSS size becomes device pixels, bestFitting picks an image of the
 * current pack for them, and its bytes reach Picture through pictureOf under a name made from the
 * image size.
 */
import { deviceFacts } from "../toolkit/device-facts.ts";
import { pictureOf } from "../toolkit/picture-cache.ts";
import { Picture } from "../toolkit/pictures.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { bestFitting } from "./brand-logo.ts";
import { BrandPack } from "./brand-pack.ts";

/** The brand's mark as a square. Without one, or with a damaged one, the square stays empty. */
export function BrandLogo({ size, label }: { size: number; label?: string }) {
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  // Rounded up so that a fraction doesn't ask for too few pixels: 25 at a ratio of 1.5 gives 38.
  const pixels = Math.ceil(size * pixelRatio);
  const { mark } = BrandPack.current;
  const image = bestFitting(mark, pixels);
  return (
    <span style={{ display: "inline-block", width: size, height: size, flex: "none" }}>
      {image && (
        <Picture
          source={pictureOf(`brand mark ${image.size}`, image.bytes as Uint8Array<ArrayBuffer>)}
          cover={{ width: Math.min(pixels, image.size), height: 1 }}
          fit="contain"
          label={label}
          style={{ width: "100%", height: "100%" }}
        />
      )}
    </span>
  );
}
