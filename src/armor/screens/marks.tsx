import { skinTokensOf } from "../../theme/app-theme.ts";
import { GradientFill } from "../../theme/theme-provider.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { FpMode } from "../armor-vocabulary.ts";
import type { ArmorAvatarSpec } from "./armor-avatar-spec.ts";
import styles from "./marks.module.css";

/** How a read is handled: violet is noise, cyan a common value, and an empty ring the real one. */
export function FpModeDot({ mode, size }: { mode: FpMode; size: number }) {
  return <span className={styles.dot} data-mode={mode} style={{ width: size, height: size }} />;
}

export function FpModeBadge({ mode, label }: { mode: FpMode; label: string }) {
  return (
    <span className={styles.badge} data-mode={mode}>
      <FpModeDot mode={mode} size={6} />
      {label}
    </span>
  );
}

const fixedGradients = [
  "#0f766e, #22d3ee",
  "#b45309, #f59e0b",
  "#9d174d, #f472b6",
  "#3730a3, #818cf8",
  "#166534, #4ade80",
  "#9f1239, #fb7185",
];

/** The first letter on a colour of its own, the same one on every device. Sites have such marks as well. */
export function NIdentityAvatar({ spec, size }: { spec: Pick<ArmorAvatarSpec, "id" | "name" | "kind">; size: number }) {
  const [letter = ""] = spec.name;
  return (
    <span
      className={styles.avatar}
      style={{ width: size, height: size, fontSize: Math.max(size * 0.4, 10) }}
      aria-hidden="true"
    >
      <IdentityGradient spec={spec} />
      <span>{letter.toUpperCase()}</span>
    </span>
  );
}

/** Fills the nearest positioned element. */
export function IdentityGradient({ spec }: { spec: Pick<ArmorAvatarSpec, "id" | "kind"> }) {
  const skin = skinTokensOf(useUiContext());
  if (spec.kind === "auto") return <GradientFill gradient={skin.accentGradient} className={styles.fill} />;
  const colors = spec.kind === "real" ? "#475569, #94a3b8" : fixedGradients[gradientIndexOf(spec.id)];
  return <span className={styles.fill} style={{ background: `linear-gradient(to bottom right, ${colors})` }} />;
}

function gradientIndexOf(id: string): number {
  let hash = 0;
  for (let i = 0; i < id.length; i++) hash = (31 * hash + id.charCodeAt(i)) % 2 ** 31;
  return hash % fixedGradients.length;
}

/** A site on one line. When it is too long its end stays, which tells whose it is. */
export function SiteName({ host }: { host: string }) {
  return (
    <strong className={styles.site}>
      <bdi dir="ltr">{host}</bdi>
    </strong>
  );
}

export function IdentityTag({ text, highlighted }: { text: string; highlighted: boolean }) {
  return <span className={`${styles.tag} ${highlighted ? styles.highlighted : ""}`}>{text}</span>;
}

/** A state in a word or two; what is well has no pill. */
export function ArmorStatusPill({ text, tone }: { text: string; tone: "ok" | "muted" | "warning" }) {
  return <span className={`${styles.status} ${styles[tone]}`}>{text}</span>;
}
