/*
 * Builds three gallery pages that show the armor figure in its stances, at several sizes and in
 * motion. A stance goes through `modesOf`, and the resulting modes decide both the plates and the
 * chip texts, so the two agree only when they come from the same stance. Two pages hold the motion
 * at level 0, while `Motion` keeps stance, level and run in its state and sends reads to the
 * figure through a shared link.
 */
import { type ReactNode, useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { DemoPage, State } from "../../kit/gallery/demo-page.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { autoIdentity, realIdentity } from "../armor-identity.ts";
import { ArmorModeResolver } from "../armor-mode-resolver.ts";
import { type ArmorStance, armorLabelsOf, type FpItem, type FpMode, fpItems } from "../armor-vocabulary.ts";
import { ArmorFigure, type ArmorFigureProps } from "../figure/armor-figure.tsx";
import type { FigureMotionLevel } from "../figure/armor-figure-model.ts";
import { ArmorFigureStage } from "../figure/armor-figure-stage.tsx";
import { ArmorFigureLink } from "../figure/armor-figure-view-state.ts";
import type { ArmorChipText } from "../figure/figure-layout.ts";

/**
 * Each entry returns an element instead of calling the component, so the hooks of `Sizes` and
 * `Motion` belong to those components and not to the caller.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = {
  Stances: () => <Stances />,
  Sizes: () => <Sizes />,
  Motion: () => <Motion />,
};

/**
 * Figures and buttons appear in this order.
 */
const stances: readonly ArmorStance[] = ["std", "strict", "off", "real"];

/** How the armor of a phone handles each item. */
function modesOf(stance: ArmorStance): Readonly<Record<FpItem, FpMode>> {
  // Both "off" and "real" end at the level "off"; only the identity chosen below tells them apart.
  const level = stance === "std" ? "standard" : stance === "strict" ? "strict" : "off";
  return new ArmorModeResolver(() => new Set()).modesFor(stance === "real" ? realIdentity : autoIdentity, level);
}

/**
 * The given props are spread last, so they replace `framing` and `modes`, even with an explicit
 * undefined.
 */
function Figure({ stance, ...props }: Pick<ArmorFigureProps, "stance"> & Partial<ArmorFigureProps>) {
  return (
    <ArmorFigureStage>
      <ArmorFigure framing="full" modes={modesOf(stance)} stance={stance} {...props} />
    </ArmorFigureStage>
  );
}

/**
 * At level 0 the figure's clock reads 0 and the core rests at opacity 0.81 and scale 0.97, so the
 * pictures can be compared.
 */
function Stances() {
  return (
    <DemoPage title="Stances">
      {stances.map((stance) => (
        <State key={stance} name={stance} wide>
          <Figure stance={stance} motionLevel={0} semanticLabel={`Armor: ${stance}`} />
        </State>
      ))}
    </DemoPage>
  );
}

function Sizes() {
  // The chips are made for "std", so the figures that get them below must have that stance too.
  const chips = useChips(modesOf("std"));
  return (
    <DemoPage title="Sizes">
      <State name="Busts">
        {[56, 64, 76].flatMap((width) =>
          stances.map((stance) => (
            <div key={`${width} ${stance}`} style={{ width }}>
              <ArmorFigureStage radius={16}>
                <ArmorFigure framing="bust" modes={modesOf(stance)} stance={stance} motionLevel={0} />
              </ArmorFigureStage>
            </div>
          )),
        )}
      </State>
      <State name="On a phone" wide>
        <Figure stance="std" motionLevel={0} maxHeight={292} />
      </State>
      {[600, 1000].map((width) => (
        <State key={width} name={`With chips, ${width} wide`} wide>
          <div style={{ width }}>
            <Figure stance="std" chips={chips} motionLevel={0} maxHeight={600} />
          </div>
        </State>
      ))}
    </DemoPage>
  );
}

function Motion() {
  const [stance, setStance] = useState<ArmorStance>("std");
  const [motionLevel, setMotionLevel] = useState<FigureMotionLevel>(2);
  // Serves as the figure's key: a higher number makes React mount a new figure with `playIntro`,
  // while a new stance or level reaches the one that is there.
  const [run, setRun] = useState(0);
  // Made once and kept across renders, so the buttons and each newly mounted figure use the same
  // link.
  const [link] = useState(() => new ArmorFigureLink());
  const modes = modesOf(stance);
  const chips = useChips(modes);
  // Takes the modes of the current render, so a hit carries the mode that the item has in the
  // chosen stance.
  const read = (...items: FpItem[]) => {
    for (const item of items) link.playHit(item, modes[item]);
  };
  return (
    <DemoPage title="Motion">
      <State name="Figure" wide>
        <Figure key={run} playIntro {...{ stance, motionLevel, chips, link }} maxHeight={600} />
      </State>
      <State name={`Stance: ${stance}`}>
        {stances.map((name) => (
          <NActionButton key={name} size="compact" label={name} onPressed={() => setStance(name)} />
        ))}
      </State>
      <State name={`Motion: ${motionLevel}`}>
        {([0, 1, 2] as const).map((level) => (
          <NActionButton key={level} size="compact" label={`${level}`} onPressed={() => setMotionLevel(level)} />
        ))}
        <NActionButton size="compact" label="Put on" onPressed={() => setRun(run + 1)} />
      </State>
      <State name="A site reads">
        {fpItems.map((item) => (
          <NActionButton key={item} size="compact" label={item} onPressed={() => read(item)} />
        ))}
        <NActionButton size="compact" label="all" onPressed={() => read(...fpItems)} />
      </State>
    </DemoPage>
  );
}

/**
 * Calls a hook itself, so it must run unconditionally while a component renders.
 * `Object.fromEntries` yields an unchecked type here: an item absent from `fpItems` would have no
 * chip, and the compiler wouldn't tell.
 */
function useChips(modes: Readonly<Record<FpItem, FpMode>>): Readonly<Record<FpItem, ArmorChipText>> {
  const { items, modes: modeLabels } = armorLabelsOf(pagesLocalizationsOf(useUiContext()), true);
  // The detail is a sample number from the item's position: the first gets "0", the fourth "12".
  const textOf = (item: FpItem, i: number) => {
    return [item, { label: items[item], modeLabel: modeLabels[modes[item]], detail: `${i * 4}` }];
  };
  return Object.fromEntries(fpItems.map(textOf));
}
