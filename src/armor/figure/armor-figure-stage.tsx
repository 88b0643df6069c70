import type { ReactNode } from "react";
import { type Color, cssColor, withOpacity } from "../../base/color.ts";
import { useTheme } from "../../kit/use-theme.tsx";
import { cssShadows } from "../../theme/box-shadow.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import styles from "./armor-figure-stage.module.css";
import { type ArmorStageStyle, armorStageStyleOf } from "./armor-stage-style.ts";
import { towardWhite } from "./figure-colors.ts";

/** The lit card on which an armor figure stands. It is as large as the figure. A small one has a radius of its own. */
export function ArmorFigureStage({ children, radius }: { children: ReactNode; radius?: number }) {
  const style = armorStageStyleOf(useUiContext());
  const { colors } = useTheme();
  return (
    <div
      className={styles.stage}
      style={{
        borderRadius: radius ?? style.radius,
        background: stageBackground(style, colors.primary),
        boxShadow: radius === undefined ? cssShadows(style.shadows) : "none",
      }}
    >
      {children}
    </div>
  );
}

/** All lights are ellipses that follow the card's shape. */
function stageBackground({ centre, middle, edge, vignette, floorGlow }: ArmorStageStyle, accent: Color): string {
  const light = (t: number, opacity: number) => cssColor(withOpacity(towardWhite(accent, t), opacity * floorGlow));
  const night = (opacity: number) => cssColor(withOpacity(0xff05081a, opacity));
  const ground = `${light(0.3, 0.3)}, ${light(0.1, 0.08)} 60%, ${light(0.1, 0)}`;
  return [
    `radial-gradient(42% 6.8% at 50% calc(100% - 8px), ${ground})`,
    `radial-gradient(75% 75% at 50% 46%, ${night(0)} 55%, ${night(vignette)})`,
    `radial-gradient(78% 78% at 50% 40%, ${cssColor(centre)}, ${cssColor(middle)} 55%, ${cssColor(edge)})`,
  ].join(", ");
}
