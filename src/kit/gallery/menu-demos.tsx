/*
 * Opens choice sheets and an anchored menu, and writes what came of them into one log. The sheets
 * replace the log with their answer, while the menu adds to it, so the order of its events can be
 * read. The tall empty block pushes a second button far down and to the end of the row, to try the
 * same menu near an edge.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { menuAnchor, menuSeparator, type NSheetAction, showAnchoredMenu } from "../overlays/anchored-menu.tsx";
import { showChoiceSheet } from "../overlays/choice-sheet.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = { Menus: () => <Menus /> };

/**
 * Pairs of a value and its label, such as 1.25 and "1.25×". The sheet answers with the value.
 */
const speeds = [0.5, 0.75, 1, 1.25, 1.5, 2].map((speed) => [speed, `${speed}×`] as const);
const engines = ["Nimbrel", "Wander", "Sift", "Quill", "Beacon", "Harbour", "Lantern", "Meadow"].map(
  (name) => [name, name] as const,
);

function Menus() {
  const context = useUiContext();
  const [log, setLog] = useState("");
  // The rest is spread last, so an entry can replace the label or the handler as well as add an
  // icon or a check mark.
  const item = (label: string, rest: Partial<NSheetAction> = {}): NSheetAction => ({
    label,
    // Builds on the newest log, not on the one captured at render. The menu outlives the render
    // that opened it, and its closing adds to the log too; with a captured value one entry would
    // wipe out the other.
    onSelected: () => setLog((old) => `${old} ${label}`),
    ...rest,
  });
  const menu = [
    item("Open", { icon: glyphs.folder }),
    item("Share", { icon: glyphs.share }),
    item("Locked", { icon: glyphs.lock, enabled: false }),
    menuSeparator,
    item("Details", { checked: true }),
    item("Delete", { icon: glyphs.trash }),
  ];
  // The anchor is worked out during the press itself, so both buttons can share this function and
  // the menu.
  const openMenu = () =>
    void showAnchoredMenu(context, menu, menuAnchor()).then(() => setLog((old) => `${old} closed`));
  // The 1 is a speed, not a position: the pair at index 1 is 0.75×. String also turns a missing
  // answer into text, so closing without a choice leaves a mark in the log.
  const chooseSpeed = async () => setLog(String(await showChoiceSheet(context, speeds, 1, "Playback speed")));
  const chooseEngine = async () => {
    const chosen = await showChoiceSheet(context, engines, "Sift", "Search engine", {
      leadingBuilder: () => <NIcon glyph={glyphs.globe} size={20} />,
      extraLabel: "Manage search engines",
      onExtra: () => setLog("manage"),
    });
    // A missing answer leaves the log as it is, so "manage", written by the extra entry, isn't
    // overwritten by one.
    if (chosen) setLog(chosen);
  };
  return (
    <DemoPage title="Menus">
      <State name="Choices">
        <NActionButton label="Speed" size="compact" onPressed={() => void chooseSpeed()} />
        <NActionButton label="Engine" size="compact" onPressed={() => void chooseEngine()} />
      </State>
      <State name="Menu">
        <NActionButton label="Open menu" size="compact" onPressed={openMenu} />
        <output>{log}</output>
      </State>
      <div style={{ height: 560 }} />
      <State name="At the edge" wide>
        <div style={{ justifySelf: "end" }}>
          <NActionButton label="Open menu here" size="compact" onPressed={openMenu} />
        </div>
      </State>
    </DemoPage>
  );
}
