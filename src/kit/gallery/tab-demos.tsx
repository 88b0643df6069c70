/*
 * Shows tab controls: underlined tabs in three settings and a vertical dock with a moving
 * indicator. The first two rows of tabs share one selection, so choosing in either moves both. The
 * third begins without labels and gets them at the press of a button.
 */
import { type ReactNode, useState } from "react";
import { NTabIndicatorPill } from "../art/tab-indicator-pill.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NDockItem } from "../content/controls/dock-item.tsx";
import { NTabStrip } from "../content/controls/tab-strip.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { NUnderlineTabs } from "../content/controls/underline-tabs.tsx";
import { glyphs } from "../glyphs.ts";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Tabs: () => <Tabs />,
};

/**
 * "News" has index 6, which the late tabs below have selected from the start. Moving it changes
 * what they show as chosen.
 */
const channels = ["For you", "Movies", "Series", "Shorts", "Music", "Sports", "News", "Documentaries"];
const dock = [
  { icon: glyphs.home, label: "Home" },
  { icon: glyphs.video, label: "Movies" },
  { icon: glyphs.music, label: "Music" },
  { icon: glyphs.star, label: "Favourites" },
  { icon: glyphs.globe, label: "Around the world" },
];
/**
 * Kept outside the component, so the strip gets the same object at every render.
 */
const elastic = { amount: 0.45, durationMs: 170 };

function Tabs() {
  // The second row has three tabs and takes the remainder: channel 7 selects its tab 1. Choosing
  // there stores 0 to 2, so the first row jumps back to one of its first three.
  const [channel, setChannel] = useState(0);
  // An index into the dock list. The strip's count is the length of that list, so an item's index
  // finds its icon and label there.
  const [place, setPlace] = useState(0);
  // Empty until "Load" is pressed, while the selected index is already 6. This tries a selection
  // that points past the end at first and becomes valid once the eight labels arrive.
  const [late, setLate] = useState<readonly string[]>([]);
  return (
    <DemoPage title="Tabs">
      <State name="Underlined" wide />
      <NUnderlineTabs labels={channels} selectedIndex={channel} onSelect={setChannel} />
      <State name="With something after them" wide />
      <NUnderlineTabs
        labels={["1–30", "31–60", "61–90"]}
        selectedIndex={channel % 3}
        onSelect={setChannel}
        trailing={<NToolbarButton icon={glyphs.search} label="Search" onPressed={() => {}} />}
      />
      <State name="Of a list that is still to come" wide>
        <NActionButton label="Load" onPressed={() => setLate(channels)} />
      </State>
      <NUnderlineTabs labels={late} selectedIndex={6} onSelect={() => {}} />
      <State name="Dock">
        <NTabStrip
          direction="vertical"
          count={dock.length}
          selectedIndex={place}
          itemBuilder={(item) => <NDockItem {...dock[item.index]!} item={item} onTap={() => setPlace(item.index)} />}
          indicator={<NTabIndicatorPill />}
          railStretch={elastic}
        />
      </State>
    </DemoPage>
  );
}
