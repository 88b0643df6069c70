import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/action-button.tsx";
import { NIconTile } from "../content/icon-tile.tsx";
import { type NMenuEntry, showActionSheet } from "../overlays/action-sheet.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  "Action sheet": () => <ActionSheets />,
};

function ActionSheets() {
  const context = useUiContext();
  const [events, setEvents] = useState<string[]>([]);
  const log = (event: string) => setEvents((old) => [...old, event]);
  const entry = (icon: number, label: string, more: Partial<NMenuEntry> = {}): NMenuEntry => ({
    icon,
    label,
    onTap: () => log(label),
    ...more,
  });
  const quickActions = [
    entry(0xe048, "Forward", { enabled: false }),
    entry(0xe145, "Reload"),
    entry(0xe155, "Share"),
    entry(0xe151, "Find in page"),
  ];
  const entries = [
    entry(0xe060, "Bookmarks"),
    entry(0xe1f5, "History"),
    entry(0xe0b2, "Downloads"),
    entry(0xe088, "Drive", { active: true }),
    entry(0xe158, "New incognito tab"),
    entry(0xe0f9, "Help", { enabled: false }),
  ];
  const openMenu = () =>
    showActionSheet(context, entries, {
      header: {
        title: "👩‍🚀 Example Domain",
        subtitle: "https://example.com/a/long/path/that/does/not/fit/the/line",
        bookmarked: true,
        bookmarkLabel: "Remove bookmark",
        onToggleBookmark: () => log("bookmark"),
      },
      quickActions,
      toggles: [
        { icon: 0xe11e, label: "Dark web pages", value: false, onChanged: (value) => log(`dark ${value}`) },
        { icon: 0xe11d, label: "Desktop site", value: true, onChanged: (value) => log(`desktop ${value}`) },
        { icon: 0xe1c0, label: "No images", value: false, onChanged: () => {}, enabled: false },
      ],
      links: [entry(0xe154, "Settings")],
      stepper: {
        label: "Text size",
        values: ["80%", "90%", "100%", "110%"],
        index: 2,
        onChanged: (index) => log(`size ${index}`),
        decreaseLabel: "Smaller text",
        increaseLabel: "Larger text",
      },
      account: {
        text: "Sign in to sync",
        avatar: <NIconTile icon={0xe19f} hue="purple" />,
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
