/*
 * Provides two gallery pages for the kit's decorative parts: one for things that move by
 * themselves or when their state changes, one for painters that fill a box. `Motion` keeps two
 * flags, one flipped by a button and one set by a spinner's timeout, and overrides the theme for a
 * single section. `Painters` takes its colours from the theme and the brand palette, and shares
 * one animation between a painter and the button that replays it.
 */
import { type ReactNode, useState } from "react";
import { BrandLogo } from "../../brand/brand-logo-view.tsx";
import { currentPalette } from "../../brand/brand-palette.ts";
import { ThemeKey } from "../../theme/app-theme.ts";
import { NSkinTokens, skinTokensFor } from "../../theme/skins/skin-tokens.ts";
import { Provide } from "../../toolkit/ui-context.tsx";
import { useAnimation } from "../../toolkit/use-animation.tsx";
import { NBreathingLogoTile } from "../art/breathing-logo-tile.tsx";
import {
  NDashedBorderPainter,
  NEntryGlossPainter,
  NHorizonGlowPainter,
  NUsageRingPainter,
} from "../art/component-painters.tsx";
import { NFadeInImage } from "../art/fade-in-image.tsx";
import { NFlowingGradientText } from "../art/flowing-gradient-text.tsx";
import { NSkeletonShimmer } from "../art/skeleton-shimmer.tsx";
import { NSpinner } from "../art/spinner.tsx";
import { NTabIndicatorPill } from "../art/tab-indicator-pill.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NDesktopButton } from "../content/controls/desktop-button.tsx";
import { glyphs } from "../glyphs.ts";
import { NIcon } from "../icon.tsx";
import { useTheme } from "../use-theme.tsx";
import { DemoPage, State } from "./demo-page.tsx";

/**
 * The values are functions, so a page's component is created only when its entry is called, and
 * its hooks run inside that component.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = {
  Motion: () => <Motion />,
  Painters: () => <Painters />,
};

/**
 * The frames around the skeleton, the picture and the tab pill have sizes or padding of their own,
 * since those parts are shown here without the surroundings that would otherwise give them room.
 */
function Motion() {
  const theme = useTheme();
  // Starts from the nebula tokens that match the present brightness and replaces only
  // `motionLevel`, which must come after the spread to win. The result reaches just the two
  // buttons inside `Provide`; the rest of the page keeps the skin it had.
  const lively = new NSkinTokens({ ...skinTokensFor("nebula", theme.brightness === "dark"), motionLevel: 3 });
  // The button flips this both ways, so the picture can be taken away and brought in again without
  // leaving the page.
  const [loaded, setLoaded] = useState(false);
  // Set by the first spinner alone, the only one with `onTimeout`. Nothing sets it back, so the
  // message stays until the page is mounted anew.
  const [timedOut, setTimedOut] = useState(false);
  return (
    <DemoPage title="Motion">
      <State name="Spinners">
        <NSpinner size={14} label="Loading" onTimeout={() => setTimedOut(true)} />
        <NSpinner size={20} />
        <NSpinner size={48} />
        {timedOut && <span>It took too long</span>}
      </State>
      <State name="Picture on its way">
        <div style={{ position: "relative", width: 160, height: 90, borderRadius: 12 }}>
          <NSkeletonShimmer />
        </div>
        <div style={{ width: 160, height: 90 }}>
          <NFadeInImage loaded={loaded}>
            <div style={{ height: "100%", background: "linear-gradient(#3e89fc, #de78fc)" }} />
          </NFadeInImage>
        </div>
        <NActionButton label="Picture arrives" size="compact" onPressed={() => setLoaded(!loaded)} />
      </State>
      <State name="Brand">
        <NBreathingLogoTile>
          <BrandLogo size={44} />
        </NBreathingLogoTile>
        <NFlowingGradientText
          text="Nimbrel"
          colors={currentPalette.value.gradientBrand}
          style={{ font: "var(--text-display-small)", fontWeight: 700 }}
        />
      </State>
      <State name="Selected tab">
        <div style={{ position: "relative", padding: "8px 20px", margin: 20 }}>
          <NTabIndicatorPill />
          <span style={{ position: "relative", color: "white" }}>For you</span>
        </div>
      </State>
      <State name="Skin with full motion">
        <Provide of={ThemeKey} value={{ ...theme, skin: lively }}>
          <NDesktopButton label="Primary" kind="primary" onPressed={() => {}} />
          <NDesktopButton label="Disabled" kind="primary" onPressed={null} />
        </Provide>
      </State>
    </DemoPage>
  );
}

/**
 * The usage rings cover both ends of the range, 0 and 1, along with a sliver of 0.06, where
 * rounding or line caps would show most. The fractions double as React keys, so each value in that
 * list has to be unique.
 */
function Painters() {
  const { colors } = useTheme();
  const palette = currentPalette.value;
  // One object for both sides: the gloss painter receives it as `intro`, and the Play button
  // rewinds and runs it.
  const intro = useAnimation({ durationMs: 900 });
  // `as const` keeps `position` as the literal "relative", where a plain string would not be
  // accepted as a style. That position also makes the box the reference for absolutely placed
  // children. The tiles spread this object and add to it, so a change of size here reaches the
  // rings and both tiles.
  const box = { position: "relative", width: 84, height: 84 } as const;
  return (
    <DemoPage title="Painters">
      <State name="Storage">
        {[0, 0.06, 0.6, 1].map((fraction) => (
          <div key={fraction} style={box}>
            <NUsageRingPainter
              fraction={fraction}
              trackColor={colors.containerHighest}
              colors={palette.gradientBrand}
            />
          </div>
        ))}
      </State>
      <State name="Horizon" wide>
        <div style={{ width: 160, height: 300 }}>
          <NHorizonGlowPainter background={palette.backgroundDark} colors={palette.gradientBrand} />
        </div>
      </State>
      <State name="Tiles">
        <div style={{ ...box, display: "grid", placeItems: "center" }}>
          <NIcon glyph={glyphs.plus} size={32} />
          <NDashedBorderPainter color={colors.outlineVariant} radius={20} />
        </div>
        <div style={{ ...box, borderRadius: 20, background: "linear-gradient(150deg, #5fdbff, #8865fc)" }}>
          <NEntryGlossPainter radius={20} intro={intro} />
        </div>
        <NActionButton
          label="Play"
          size="compact"
          onPressed={() => {
            // Rewinds first, so that a press replays the animation from its beginning even when it
            // has already run to its end or is still under way.
            intro.value = 0;
            // The handler doesn't wait for the run to finish; `void` marks the result as dropped
            // on purpose.
            void intro.forward();
          }}
        />
      </State>
    </DemoPage>
  );
}
