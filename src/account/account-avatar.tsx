import { type ReactNode, useMemo } from "react";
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

/** An account as a circle with the first letter of its name; without a name it is the brand's picture of nobody. */
export function AccountAvatar({ name, size }: { name: string; size: number }) {
  const { primary, secondary, onPrimary } = useTheme().colors;
  const fill = useMemo(
    () =>
      fillBehindTexts({ begin: [-1, -1], end: [1, 1], colors: [primary, secondary], stops: null, texts: onPrimary }),
    [primary, secondary, onPrimary],
  );
  const [initial] = new Intl.Segmenter().segment(name);
  const box = { width: size, height: size };
  if (!initial) {
    return (
      <span className={styles.avatar} style={box} aria-hidden="true">
        <Nobody size={size} />
      </span>
    );
  }
  return (
    <span
      className={`${styles.avatar} ${styles.named}`}
      style={{ ...box, fontSize: size * 0.42, backgroundImage: cssGradient(fill, size, size) }}
      aria-hidden="true"
    >
      {initial.segment.toUpperCase()}
    </span>
  );
}

function Nobody({ size }: { size: number }): ReactNode {
  const pixelRatio = useSelected(deviceFacts, (facts) => facts.value.pixelRatio);
  const { signedOutAvatar } = BrandPack.current;
  const source = useMemo(
    () => signedOutAvatar && pictureOf("signed-out avatar", signedOutAvatar as Uint8Array<ArrayBuffer>),
    [signedOutAvatar],
  );
  const icon = <NIcon glyph={glyphs.user} size={size * 0.55} />;
  if (!source) return icon;
  const cover = { width: Math.ceil(size * pixelRatio), height: 1 };
  return <Picture source={source} cover={cover} className={styles.picture} fallback={icon} />;
}
