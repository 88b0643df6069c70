/*
 * Shows tabs, browser bars and selection bars on one gallery page. Two pieces of state drive it:
 * the chosen segment, which all the tab rows share, and the number of selected items, which both
 * selection bars share. Other presses only show a toast.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { glyphs } from "../glyphs.ts";
import { showToast } from "../overlays/toasts.tsx";
import { NSegmentedTabs } from "../shells/segmented-tabs.tsx";
import { NBarSurface, NSelectionBar } from "../shells/selection-bar.tsx";
import { DemoPage, State } from "./demo-page.tsx";

/**
 * Holds a function, so `Bars` and its state come into being only when the page is rendered.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = {
  Bars: () => <Bars />,
};

function Bars() {
  const context = useUiContext();
  const [segment, setSegment] = useState(0);
  // Starts above 0 so that the floating selection bar is there at once; it is drawn only while
  // this is positive.
  const [selected, setSelected] = useState(2);
  // Returns a handler and shows nothing yet: `say("Back")` can be written straight into a prop
  // without a toast during rendering.
  const say = (text: string) => () => showToast(context, text);
  // Both selection bars get this same object, so they differ only in `asRow`. "Move" has a null
  // `onTap`, to show an action that can't be used.
  const selection = {
    title: `${selected} selected`,
    actions: [
      { label: "Share", icon: glyphs.share, onTap: say("Shared") },
      { label: "Move", icon: glyphs.folder, onTap: null },
      { label: "Delete", icon: glyphs.trash, onTap: say("Deleted"), destructive: true },
    ],
    selectAllLabel: "Select all",
    onSelectAll: () => setSelected(100),
    clearLabel: "Clear selection",
    // Takes the floating bar away, while the one in the page stays and reads "0 selected". Its
    // "Select all" brings the other back, with 100.
    onClear: () => setSelected(0),
  };
  // Choosing a segment in one row of tabs moves the others too, as they share the index and its
  // setter.
  const tabs = { selectedIndex: segment, onChanged: setSegment };
  return (
    <div style={{ position: "absolute", inset: 0 }}>
      <DemoPage title="Bars">
        <NSegmentedTabs labels={["Tabs · 12", "Incognito · 3"]} {...tabs} />
        <State name="Pills" wide>
          <NSegmentedTabs pill labels={["Day", "Week", "A month that is too long"]} {...tabs} />
          <NSegmentedTabs pill height={44} icons={[glyphs.globe, glyphs.bedDouble]} labels={["Web", "AI"]} {...tabs} />
        </State>
        <State name="Browser bars" wide>
          {[true, false].map((atTop) => (
            <NBarSurface key={String(atTop)} atTop={atTop}>
              <NToolbarButton icon={glyphs.arrowLeft} label="Back" onPressed={say("Back")} />
              <NToolbarButton icon={glyphs.arrowRight} label="Forward" />
            </NBarSurface>
          ))}
        </State>
        <NSelectionBar asRow {...selection} />
      </DemoPage>
      {selected > 0 && <NSelectionBar {...selection} />}
    </div>
  );
}
