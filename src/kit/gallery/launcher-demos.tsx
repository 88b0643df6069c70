/*
 * Shows launcher tiles as a home grid, with their extra marks, and in a flat look. The tiles are
 * made from short constant lists, and an index into a list decides which tile gets a badge, a
 * picture or a colour. Four pieces of state in one component drive the tiles, and the buttons at
 * the end change them: replaying the entrance, switching busy and switching editing. Taps of any
 * grid end up in one counter.
 */
import { type ReactNode, useState } from "react";
import type { NHue } from "../../brand/brand-palette.ts";
import { NActionButton } from "../content/controls/action-button.tsx";
import type { NEntryArt } from "../content/tiles/entry-look.ts";
import { NLauncherTile } from "../content/tiles/launcher-tile.tsx";
import { NSurfaceCard } from "../content/tiles/surface-card.tsx";
import { glyphs } from "../glyphs.ts";
import { DemoPage, State } from "./demo-page.tsx";
import { lostPicture, scene } from "./scenes.ts";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Launcher: () => <Launcher />,
};

const arts: readonly (readonly [title: string, icon: number, art: NEntryArt])[] = [
  ["AI search", glyphs.stars, "sparkle"],
  ["Check-in", glyphs.gift, "gift"],
  ["Downloads", glyphs.download, "download"],
  ["Activities", glyphs.star, "star"],
  ["History", glyphs.history, "history"],
];
/**
 * Positions matter: index 1 gets an icon and index 2 the lost picture in the home grid, and index
 * 3 gets the longer badge in the flat one. Reordering the names moves these cases to other tiles.
 */
const sites = ["Wikipedia", "GitHub", "OpenStreetMap", "News", "Weather", "Recipes", "Chess", "Letters"];
/**
 * The flat grid takes four sites and reads a hue by the same index without a check, so this list
 * must have at least as many entries as that slice.
 */
const hues: readonly NHue[] = ["blue", "purple", "pink", "cyan"];

function Launcher() {
  const [busy, setBusy] = useState(false);
  // Shared by the home and the flat grid. The "Edit" button or a long press on a flat tile flips
  // it, and tiles have a remove handler only while it is true.
  const [editing, setEditing] = useState(false);
  // Removing a tile raises this count as well, because the remove handler is `tap`; the tile
  // itself stays, as the lists are constant.
  const [taps, setTaps] = useState(0);
  // The key of the home grid. A new value mounts its tiles again, so they enter anew. Entrance
  // indexes run on across both lists: the five arts take 0 to 4, the sites 5 to 12.
  const [run, setRun] = useState(0);
  const tap = () => setTaps(taps + 1);
  // Fits as many columns of at least 76 pixels as the width allows and shares out the rest. At 400
  // pixels, five columns with four gaps need 396, so each becomes 76.8 wide.
  const grid = { display: "grid", gridTemplateColumns: "repeat(auto-fill, minmax(76px, 1fr))", gap: 4 };
  return (
    <DemoPage title="Launcher">
      <State name="Home" wide>
        <div style={grid} key={run}>
          {arts.map(([title, icon, art], i) => (
            <NLauncherTile
              key={title}
              icon={icon}
              title={title}
              art={art}
              entranceIndex={i}
              onTap={tap}
              badgeText={i === 0 ? "AI" : null}
              hoverCard={<NSurfaceCard padding={12}>{`${title}: open it`}</NSurfaceCard>}
            />
          ))}
          {sites.map((title, i) => (
            <NLauncherTile
              key={title}
              icon={glyphs.globe}
              title={title}
              colorSeed={i}
              entranceIndex={i + arts.length}
              picture={i === 1 ? scene("icon", 96, 96) : i === 2 ? lostPicture : null}
              onTap={tap}
              onRemove={editing ? tap : null}
              removeLabel="Delete"
            />
          ))}
          <NLauncherTile icon={glyphs.plus} title="Add" placeholder onTap={tap} />
          <NLauncherTile icon={glyphs.plus} title="Full" placeholder disabled />
        </div>
      </State>
      <State name="What tiles tell" wide>
        <div style={grid}>
          <NLauncherTile icon={glyphs.gift} title="Check-in" art="gift" statusLabel="+20" onTap={tap} />
          <NLauncherTile icon={glyphs.download} title="Many" art="download" count={150} onTap={tap} />
          <NLauncherTile
            icon={glyphs.download}
            title="Loading"
            art="download"
            progress={0.3}
            progressText="30%"
            onTap={tap}
          />
          <NLauncherTile icon={glyphs.download} title="Busy" art="download" busy={busy} progress={0.6} onTap={tap} />
        </div>
      </State>
      <State name="Flat" wide>
        <div style={grid}>
          {sites.slice(0, 4).map((title, i) => (
            <NLauncherTile
              key={title}
              icon={glyphs.globe}
              title={title}
              hue={hues[i]!}
              count={i * 50}
              badgeText={i === 3 ? "Sponsored" : null}
              picture={i === 1 ? scene("icon", 96, 96) : null}
              editing={editing}
              onTap={tap}
              onLongPress={() => setEditing(!editing)}
              onRemove={editing ? tap : null}
              removeLabel="Delete"
            />
          ))}
        </div>
      </State>
      <State name="Try">
        <NActionButton label="Appear" size="compact" onPressed={() => setRun(run + 1)} />
        <NActionButton label={busy ? "Ready" : "Busy"} size="compact" onPressed={() => setBusy(!busy)} />
        <NActionButton label="Edit" size="compact" onPressed={() => setEditing(!editing)} />
        <output>{taps}</output>
      </State>
    </DemoPage>
  );
}
