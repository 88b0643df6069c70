import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NToolbarButton } from "../content/toolbar-button.tsx";
import { showToast } from "../overlays/toasts.tsx";
import { NSegmentedTabs } from "../shells/segmented-tabs.tsx";
import { NBarSurface, NSelectionBar } from "../shells/selection-bar.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Bars: () => <Bars />,
};

function Bars() {
  const context = useUiContext();
  const [segment, setSegment] = useState(0);
  const [selected, setSelected] = useState(2);
  const say = (text: string) => () => showToast(context, text);
  const selection = {
    title: `${selected} selected`,
    actions: [
      { label: "Share", icon: 0xe155, onTap: say("Shared") },
      { label: "Move", icon: 0xe0d7, onTap: null },
      { label: "Delete", icon: 0xe18d, onTap: say("Deleted"), destructive: true },
    ],
    selectAllLabel: "Select all",
    onSelectAll: () => setSelected(100),
    clearLabel: "Clear selection",
    onClear: () => setSelected(0),
  };
  const tabs = { selectedIndex: segment, onChanged: setSegment };
  return (
    <div style={{ position: "absolute", inset: 0 }}>
      <DemoPage title="Bars">
        <NSegmentedTabs labels={["Tabs · 12", "Incognito · 3"]} {...tabs} />
        <State name="Pills" wide>
          <NSegmentedTabs pill labels={["Day", "Week", "A month that is too long"]} {...tabs} />
          <NSegmentedTabs pill height={44} icons={[0xe0e8, 0xe2c2]} labels={["Web", "AI"]} {...tabs} />
        </State>
        <State name="Browser bars" wide>
          {[true, false].map((atTop) => (
            <NBarSurface key={String(atTop)} atTop={atTop}>
              <NToolbarButton icon={0xe048} label="Back" onPressed={say("Back")} />
              <NToolbarButton icon={0xe049} label="Forward" />
            </NBarSurface>
          ))}
        </State>
        <NSelectionBar asRow {...selection} />
      </DemoPage>
      {selected > 0 && <NSelectionBar {...selection} />}
    </div>
  );
}
