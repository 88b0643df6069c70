import { type ComponentProps, type ReactNode, useMemo } from "react";
import { BrandPack } from "../brand/brand-pack.ts";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { fillBehindTexts } from "../kit/text-fill.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { cssGradient } from "../theme/gradients.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { pictureOf } from "../toolkit/picture-cache.ts";
import { Picture } from "../toolkit/pictures.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import styles from "./account-avatar.module.css";
import { accountPicture } from "./account-picture.ts";

/** An account as a circle: its picture, else the first letter of its name, else the brand's picture of nobody. */
export function AccountAvatar({ name, imageUrl = "", size }: { name: string; imageUrl?: string; size: number }) {
  const { primary, secondary, onPrimary } = useTheme().colors;
  // The colours are listed one by one because the object passed in is new on each drawing and
  // would defeat the memo.
  const fill = useMemo(
    () =>
      fillBehindTexts({ begin: [-1, -1], end: [1, 1], colors: [primary, secondary], stops: null, texts: onPrimary }),
    [primary, secondary, onPrimary],
  );
  // Takes a whole grapheme, so an emoji or a letter with a combining accent isn't cut in half. An
  // empty name has no segment: `initial` is then undefined, and `Nobody` stands in.
  const [initial] = new Intl.Segmenter().segment(name);
  const box = { width: size, height: size };
  const named = { ...box, fontSize: size * 0.42, backgroundImage: cssGradient(fill, size, size) };
  const content = initial ? initial.segment.toUpperCase() : <Nobody size={size} />;
  return (
    <span
      className={`${styles.avatar} ${initial ? styles.named : ""}`}
      style={initial ? named : box}
      aria-hidden="true"
    >
      {imageUrl ? (
        <AvatarPicture source={accountPicture(imageUrl)} size={size} placeholder={content} fallback={content} />
      ) : (
        content
      )}
    </span>
  );
}

function Nobody({ size }: { size: number }): ReactNode {
  const { signedOutAvatar } = BrandPack.current;
  // A brand without such a picture gives a falsy source, and the icon is drawn alone.
  const source = useMemo(
    () => signedOutAvatar && pictureOf("signed-out avatar", signedOutAvatar as Uint8Array<ArrayBuffer>),
    [signedOutAvatar],
  );
  const icon = <NIcon glyph={glyphs.user} size={size * 0.55} />;
  return source ? <AvatarPicture source={source} size={size} fallback={icon} /> : icon;
}

function AvatarPicture(
  props: { size: number } & Pick<ComponentProps<typeof Picture>, "source" | "placeholder" | "fallback">,
) {
  const { size, ...picture } = props;
  // Converts to device pixels, rounded up so the picture is never smaller than its circle: 41 at a
  // ratio of 1.5 makes 61.5, so 62.
  const pixels = Math.ceil(size * useSelected(deviceFacts, (facts) => facts.value.pixelRatio));
  return <Picture {...picture} cover={{ width: pixels, height: pixels }} className={styles.picture} />;
}
