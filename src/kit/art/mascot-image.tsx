import { BrandLogo } from "../../base/brand-logo-view.tsx";
import type { NMascotMood } from "../kit-enumerations.ts";

/** The brand's character in a mood, as high as `size`; its mark where the brand shows no character. */
export function NMascotImage({ size }: { mood: NMascotMood; size: number; animate?: boolean }) {
  return <BrandLogo size={size * 0.6} />;
}
