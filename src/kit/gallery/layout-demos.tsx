/*
 * Shows the navigation shell and the two-pane shell with pages long enough to scroll. The pages
 * hold a text field whose content lives in a notifier of the mounted page, which makes it visible
 * whether a page was kept or built anew. Navigation switches between mounted pages by hiding them,
 * while the two-pane demo opens further pages through `pushPage`, from the account list to a
 * detail and on to a long page.
 */
import { type ReactNode, useState } from "react";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NTextField } from "../content/controls/text-field.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { NInfoRow } from "../content/rows/info-row.tsx";
import { NListTile } from "../content/rows/list-tile.tsx";
import { glyphs } from "../glyphs.ts";
import { NAdaptiveNavigation } from "../shells/adaptive-navigation.tsx";
import { NPageScaffold } from "../shells/page-scaffold.tsx";
import { pushPage } from "../shells/push-page.ts";
import { NStatusPanel } from "../shells/status-panel.tsx";
import { NTwoPaneLayout } from "../shells/two-pane-layout.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  "Adaptive navigation": () => <Navigation />,
  "Two panes": () => <Panes />,
};

const destinations = [
  { icon: glyphs.home, label: "Home" },
  { icon: glyphs.folder, label: "Files" },
  { icon: glyphs.video, label: "Videos" },
  { icon: glyphs.arrowUpDown, label: "Transfers", count: 120 },
];

function Navigation() {
  // An index into `destinations`, used for the navigation items and the pages alike. Pages that
  // are not selected are only hidden, not unmounted, so the text typed in each survives a switch;
  // rendering just the selected page would lose it.
  const [selected, setSelected] = useState(0);
  return (
    <NAdaptiveNavigation
      items={destinations}
      selectedIndex={selected}
      onSelect={setSelected}
      floatingAction={<NToolbarButton icon={glyphs.plus} label="Add" filled onPressed={() => {}} />}
    >
      {destinations.map(({ label }, i) => (
        <div key={label} hidden={i !== selected}>
          <LongPage title={label} />
        </div>
      ))}
    </NAdaptiveNavigation>
  );
}

/**
 * Serves both as a navigation page and as the last page pushed from a detail. The title goes into
 * each of the 40 rows, from "Files 1" to "Files 40", which tells the pages apart while scrolling.
 */
function LongPage({ title }: { title: string }) {
  // Each mounted page gets its own notifier, so text typed under "Home" doesn't appear under
  // "Files".
  const [text] = useState(() => new ValueNotifier(""));
  return (
    <NPageScaffold title={title}>
      <div style={{ padding: 16 }}>
        <NTextField controller={text} label="Kept text" />
      </div>
      {Array.from({ length: 40 }, (_, i) => `${title} ${i + 1}`).map((row) => (
        <NListTile key={row} title={row} />
      ))}
    </NPageScaffold>
  );
}

function Panes() {
  return (
    <NTwoPaneLayout
      list={<Account />}
      placeholder={<NStatusPanel icon={glyphs.info} message="Pick an item on the left" />}
    />
  );
}

function Account() {
  const context = useUiContext();
  const [text] = useState(() => new ValueNotifier(""));
  // Passes a function that builds the page, not a finished element. The item's name serves both as
  // the name of the page and as its title.
  const open = (name: string) => pushPage(context, { name, build: () => <Detail title={name} /> });
  return (
    <NPageScaffold title="Account">
      <div style={{ padding: 16 }}>
        <NTextField controller={text} label="Kept text" />
      </div>
      {["Profile", "Security", "Devices"].map((name) => (
        <NInfoRow key={name} title={name} icon={glyphs.user} chevron onTap={() => open(name)} />
      ))}
    </NPageScaffold>
  );
}

function Detail({ title }: { title: string }) {
  const context = useUiContext();
  // Goes one level deeper, this time without a name. From "Profile" it opens "Profile: more",
  // whose first row reads "Profile: more 1".
  const open = () => pushPage(context, { build: () => <LongPage title={`${title}: more`} /> });
  return (
    <NPageScaffold title={title} actions={<NToolbarButton icon={glyphs.search} label="Search" onPressed={() => {}} />}>
      <NInfoRow title="More" icon={glyphs.user} chevron onTap={open} />
    </NPageScaffold>
  );
}
