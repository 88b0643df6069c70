/*
 * Shows the mascot once in motion and then still, in every listed mood and at several sizes. The
 * tabs choose the mood of the moving one, and the button starts it afresh.
 */
import { type ReactNode, useState } from "react";
import type { NMascotMood } from "../art/mascot-animation-state.ts";
import { NMascotImage } from "../art/mascot-image.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NSegmentedTabs } from "../shells/segmented-tabs.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Mascot: () => <Mascot />,
};

/**
 * The first two must stay normal and happy, because the tabs below pass their own index into this
 * list. The moods also serve as React keys, so none may appear twice.
 */
const moods: readonly NMascotMood[] = ["normal", "happy", "curious", "proud", "sleepy", "surprised"];

function Mascot() {
  const [moving, setMoving] = useState(0);
  // Used as the key of the moving picture. A new number makes React drop the old component and
  // mount a new one, so its animation state starts over although the mood is the same.
  const [run, setRun] = useState(0);
  return (
    <DemoPage title="Mascot">
      <State name="In motion" wide>
        <div style={{ display: "grid", justifyItems: "center" }} data-testid="moving">
          <NMascotImage key={run} mood={moods[moving]!} size={200} animate />
        </div>
        <NSegmentedTabs labels={["Normal", "Happy"]} selectedIndex={moving} onChanged={setMoving} />
        <NActionButton label="Another" size="compact" onPressed={() => setRun(run + 1)} />
      </State>
      <State name="Moods">
        {moods.map((mood) => (
          <NMascotImage key={mood} mood={mood} size={110} />
        ))}
      </State>
      {[64, 30, 24].map((size) => (
        <State key={size} name={`${size} pixels`}>
          {moods.map((mood) => (
            <NMascotImage key={mood} mood={mood} size={size} />
          ))}
        </State>
      ))}
    </DemoPage>
  );
}
