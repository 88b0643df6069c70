/*
 * Shows whole pages and their backdrops. Page opens further copies of itself through the
 * navigator, so going forward and back can be tried to any depth, both as ordinary pages and as a
 * full-screen dialog. The skin demo splits the area in two: the bare backdrop with its particles
 * below, and above it a Page under a changed theme.
 */
import type { ReactNode } from "react";
import { ThemeKey } from "../../theme/app-theme.ts";
import { NSkinTokens, skinTokensFor } from "../../theme/skins/skin-tokens.ts";
import { NTokens } from "../../theme/tokens.ts";
import { Provide, useUiContext } from "../../toolkit/ui-context.tsx";
import { NParticleField } from "../art/particle-field.tsx";
import { NSkinBackdrop } from "../art/skin-backdrop.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { NInfoRow } from "../content/rows/info-row.tsx";
import { glyphs } from "../glyphs.ts";
import { NPageBackdrop } from "../shells/page-backdrop.tsx";
import { NPageScaffold } from "../shells/page-scaffold.tsx";
import { useTheme } from "../use-theme.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Page: () => <Page title="Page" />,
  Skin: () => <SkinPage />,
  Horizon: () => (
    <NPageBackdrop horizon>
      <span />
    </NPageBackdrop>
  ),
  "Quiet backdrop": () => (
    <NPageBackdrop quiet>
      <span />
    </NPageBackdrop>
  ),
};

/** What a skin with a wall of its own looks like, whatever the family. */
function SkinPage() {
  const theme = useTheme();
  // Built through the constructor because a spread copies just the object's own fields, not what
  // its class defines. The theme in use is left untouched, and the copy reaches only what is
  // inside the Provide below.
  const tokens = new NTokens({ ...theme.tokens, backdropStyle: "skin" });
  // The family is fixed to "liquid" while light or dark follows the current theme. The motion
  // level comes after the spread, so it replaces the family's own.
  const skin = new NSkinTokens({ ...skinTokensFor("liquid", theme.brightness === "dark"), motionLevel: 3 });
  return (
    <>
      <div style={{ position: "absolute", inset: "50% 0 0" }}>
        <NSkinBackdrop skin={skin} />
        <NParticleField skin={skin} />
      </div>
      <div style={{ position: "absolute", inset: "0 0 50%" }}>
        <Provide of={ThemeKey} value={{ ...theme, tokens }}>
          <Page title="Skin" />
        </Provide>
      </div>
    </>
  );
}

function Page({ title }: { title: string }) {
  const { navigator } = useUiContext();
  // The name becomes the title of the new page, which has the same rows again. Just the row with
  // the long title passes true; the others open as ordinary pages.
  const open = (next: string, fullscreenDialog = false) =>
    void navigator.push({ name: next, fullscreenDialog, build: () => <Page title={next} /> });
  return (
    <NPageScaffold
      title={title}
      actions={
        <>
          <NToolbarButton icon={glyphs.search} label="Search" onPressed={() => {}} />
          <NToolbarButton icon={glyphs.ellipsis} label="More" onPressed={() => {}} />
        </>
      }
    >
      {["Downloads", "History", "Bookmarks"].map((row) => (
        <NInfoRow key={row} title={row} subtitle="Opens a page" icon={glyphs.cloud} chevron onTap={() => open(row)} />
      ))}
      <NInfoRow
        title="A title that is too long"
        icon={glyphs.cloud}
        chevron
        onTap={() => open("A page with a title that is too long for its bar", true)}
      />
      <div style={{ padding: 16 }}>
        <NActionButton label="Action" filled onPressed={() => {}} />
      </div>
    </NPageScaffold>
  );
}
