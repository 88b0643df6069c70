/*
 * Shows a gallery page that opens action sheets and prints what was chosen in them. The entries,
 * toggles, stepper, header and account report through `log`, which appends to the `events` state
 * shown under "Chosen". One button opens a sheet with every section filled; the other opens the
 * same entries with only links added. Choices are merely recorded: nothing feeds them back into
 * the values given to the next sheet.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NIconTile } from "../content/rows/icon-tile.tsx";
import { glyphs } from "../glyphs.ts";
import { type NMenuEntry, showActionSheet } from "../overlays/action-sheet.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  "Action sheet": () => <ActionSheets />,
};

/**
 * The sheet's options are rebuilt with each render, while an open sheet holds callbacks from the
 * render in which it was opened.
 */
function ActionSheets() {
  const context = useUiContext();
  const [events, setEvents] = useState<string[]>([]);
  // Appends to the newest list and not to the one seen by the render, so a callback from an older
  // render loses no events. Repeated choices are kept, each as its own entry.
  const log = (event: string) => setEvents((old) => [...old, event]);
  // `more` is spread last and therefore wins over the defaults: `{ enabled: false }` adds a field,
  // and an `onTap` in it would replace the logging one.
  const entry = (icon: number, label: string, more: Partial<NMenuEntry> = {}): NMenuEntry => ({
    icon,
    label,
    onTap: () => log(label),
    ...more,
  });
  // Used twice: as the quick actions of the whole menu, and as the links of the shorter sheet.
  const quickActions = [
    entry(glyphs.arrowLeft, "Forward", { enabled: false }),
    entry(glyphs.refreshCw, "Reload"),
    entry(glyphs.share, "Share"),
    entry(glyphs.search, "Find in page"),
  ];
  const entries = [
    entry(glyphs.bookmark, "Bookmarks"),
    entry(glyphs.history, "History"),
    entry(glyphs.download, "Downloads"),
    entry(glyphs.cloud, "Drive", { active: true }),
    entry(glyphs.shield, "New incognito tab"),
    entry(glyphs.info, "Help", { enabled: false }),
  ];
  // Hands back the promise of the sheet, so that the first button can log "closed" once it
  // settles. The second button calls `showActionSheet` directly and logs no closing.
  const openMenu = () =>
    showActionSheet(context, entries, {
      header: {
        title: "👩‍🚀 Example Domain",
        subtitle: "https://example.com/a/long/path/that/does/not/fit/the/line",
        bookmarked: true,
        bookmarkLabel: "Remove bookmark",
        // Logs the press only; `bookmarked` is a constant, so the next sheet starts out bookmarked
        // again.
        onToggleBookmark: () => log("bookmark"),
      },
      quickActions,
      toggles: [
        { icon: glyphs.moon, label: "Dark web pages", value: false, onChanged: (value) => log(`dark ${value}`) },
        { icon: glyphs.monitor, label: "Desktop site", value: true, onChanged: (value) => log(`desktop ${value}`) },
        { icon: glyphs.imageOff, label: "No images", value: false, onChanged: () => {}, enabled: false },
      ],
      links: [entry(glyphs.settings, "Settings")],
      stepper: {
        label: "Text size",
        values: ["80%", "90%", "100%", "110%"],
        index: 2,
        // Receives a position in `values` and not the text: 3 is logged as "size 3" and stands for
        // "110%". Each new sheet is given 2, which is "100%".
        onChanged: (index) => log(`size ${index}`),
        decreaseLabel: "Smaller text",
        increaseLabel: "Larger text",
      },
      account: {
        text: "Sign in to sync",
        avatar: <NIconTile icon={glyphs.user} hue="purple" />,
        label: "Me",
        onTap: () => log("account"),
      },
    });
  return (
    <DemoPage title="Action sheet">
      <State name="Show" wide>
        <NActionButton label="Whole menu" onPressed={() => void openMenu().then(() => log("closed"))} />
        <NActionButton
          label="Entries"
          onPressed={() => void showActionSheet(context, entries, { links: quickActions })}
        />
      </State>
      <State name="Chosen">
        <output>{events.join(", ")}</output>
      </State>
    </DemoPage>
  );
}
