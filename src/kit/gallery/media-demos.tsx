/*
 * Shows the cards and strips that present films, with ordinary data and with awkward data: lost
 * pictures, long titles, boxes too low for their text and progress outside its range. The pictures
 * are drawn on the spot by the scenes module, so nothing is downloaded. Posters holds no state;
 * the strip and the notices keep a little, so that removing, opening and counting can be tried.
 */
import { type ReactNode, useState } from "react";
import { skinTokensOf } from "../../theme/app-theme.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NSkinShadowBox } from "../art/skin-shadow-box.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NNoticePill } from "../content/rows/notice-pill.tsx";
import { NHeaderPanel, NSurfaceCard } from "../content/tiles/surface-card.tsx";
import { NContinueCard } from "../content/titles/continue-card.tsx";
import { NHorizontalStrip } from "../content/titles/horizontal-strip.tsx";
import { NPosterCard } from "../content/titles/poster-card.tsx";
import { NProgressStrip } from "../content/titles/progress-strip.tsx";
import { NTitleCover } from "../content/titles/title-cover.tsx";
import { glyphs } from "../glyphs.ts";
import { DemoPage, State } from "./demo-page.tsx";
import { lostPicture, scene } from "./scenes.ts";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Posters: () => <Posters />,
  Strips: () => <Strips />,
  Cards: () => <Cards />,
};

/**
 * One handler that does nothing, for cards that should act as pressable without leading anywhere.
 */
const tap = () => {};
/**
 * Fits as many columns of at least 112 pixels as there is room for and stretches them to fill the
 * row. At 360 pixels that is three columns: 3 × 112 plus two gaps of 12.
 */
const grid = { display: "grid", gridTemplateColumns: "repeat(auto-fill, minmax(112px, 1fr))", gap: 12 };
/**
 * Chosen to differ in length and script, from two letters to one long unbroken word. They are used
 * as React keys below, so they must stay distinct.
 */
const titles = ["Night Train", "The Lighthouse Keeper's Daughter", "夜行列车", "Up", "Anticonstitutionally yours"];

/**
 * Props written after a spread win over those in it, so a card can take the shared set and still
 * have its own badge, as Harbour does. The scenes are drawn in the ratio of their cards: 1200 by
 * 1800 for 2 to 3, and 1920 by 1080 for 16 to 9.
 */
function Posters() {
  return (
    <DemoPage title="Posters">
      <State name="With pictures" wide>
        <div style={grid}>
          <NPosterCard title="Night Train" subtitle="2024 · Drama" picture={scene("a", 1200, 1800)} {...pills} />
          <NPosterCard title="Harbour" subtitle="Season 2" picture={scene("dk", 1200, 1800)} {...tall} badge="HD" />
          <NPosterCard title="A picture that is lost" subtitle="Its title stands in" picture={lostPicture} {...tall} />
        </div>
        <NPosterCard
          title="Seven days on the river, without a map"
          subtitle="Documentary"
          description="Four friends follow a river from its spring to the sea. Nobody has told them about the falls, and nobody will."
          picture={scene("wide", 1920, 1080)}
          aspectRatio={16 / 9}
          badge="New"
          footnote="12 min left"
          onTap={tap}
        />
      </State>
      <State name="Without pictures" wide>
        <div style={grid}>
          {titles.map((title) => (
            <NPosterCard key={title} title={title} {...tall} />
          ))}
          <NPosterCard title="Night Train" {...pills} />
          <NPosterCard title="A folder" placeholderIcon={glyphs.video} {...tall} />
        </div>
      </State>
      <State name="Covers">
        {titles.map((title) => (
          <div key={title} style={{ width: 72, height: 40, borderRadius: 8, overflow: "hidden" }}>
            <NTitleCover title={title} showText={false} />
          </div>
        ))}
        <div style={{ width: 160, height: 90 }}>
          <NTitleCover title="Two lines" subtitle="and a subtitle" />
        </div>
        <div style={{ width: 160, height: 20 }}>
          <NTitleCover title="Too low for its text" />
        </div>
      </State>
    </DemoPage>
  );
}

/**
 * Posters, above, may use this constant and the next because it reads them when it renders, and by
 * then the module has been evaluated in full.
 */
const tall = { aspectRatio: 2 / 3, onTap: tap };
/**
 * Spreads the set above at module load, so it must stay below it. A card that takes this one needs
 * no ratio or handler of its own.
 */
const pills = { ...tall, badge: "Movie", meta: "8.7", footnote: "Episode 12 of 24" };

/**
 * Subtitle, cover and progress come from a film's place in the list and not from the film. Once
 * the first is removed, the second moves from index 1 to 0, so it gains a picture and its progress
 * drops from 0.5 to 0.3. With all five films the last one gets 1.1, which is past the end.
 */
function Strips() {
  // Titles double as React keys and as what removal compares, so they must be unique: removing one
  // of two equal titles would take out both.
  const [films, setFilms] = useState(["Harbour lights", "夜行列车", "The Lighthouse Keeper's Daughter", "Up", "River"]);
  const [opened, setOpened] = useState("");
  return (
    <DemoPage title="Strips">
      <State name="Continue watching" wide />
      <NHorizontalStrip
        height={200}
        itemCount={films.length}
        itemBuilder={(i) => (
          <NContinueCard
            key={films[i]}
            title={films[i]!}
            subtitle={`Episode ${i + 1} · 12 min left`}
            cover={i % 2 ? null : scene(films[i]!, 1280, 720)}
            progress={0.3 + i * 0.2}
            onTap={() => setOpened(films[i]!)}
            onRemove={() => setFilms(films.filter((film) => film !== films[i]))}
            removeTooltip="Remove"
          />
        )}
      />
      <State name="Opened">
        <output>{opened}</output>
      </State>
      <State name="One that fits" wide />
      <NHorizontalStrip
        height={60}
        itemCount={2}
        itemBuilder={(i) => <NActionButton label={`Item ${i}`} onPressed={tap} size="compact" />}
      />
    </DemoPage>
  );
}

function Cards() {
  // Shared by both notices that name a number. Pressing the wide one raises it, and the narrow
  // one, squeezed into 80 pixels, follows with the same text.
  const [count, setCount] = useState(3);
  // Taken from the context and not written out, so that the shadow box shows the shadows of the
  // skin in use. The values of the strips below, -0.2, 0.4 and 1.7, lie under, inside and over the
  // range from 0 to 1.
  const { cardShadow } = skinTokensOf(useUiContext());
  return (
    <DemoPage title="Cards">
      <State name="Surfaces" wide>
        <NSurfaceCard onTap={tap}>A card that can be pressed</NSurfaceCard>
        <NSurfaceCard padding={8}>A card with less padding</NSurfaceCard>
        <NHeaderPanel radius={20} rim={2}>
          <div style={{ padding: 20, background: "var(--color-container)" }}>In the brand's colours</div>
        </NHeaderPanel>
        <NSkinShadowBox shadow={cardShadow} radius={16}>
          <div style={{ padding: 20, borderRadius: 16, background: "var(--color-container)" }}>
            A skin's own shadows
          </div>
        </NSkinShadowBox>
      </State>
      <State name="Notices">
        <NNoticePill text="Back to the top" onTap={tap} />
        <NNoticePill text={`${count} videos found`} count={count} onTap={() => setCount(count + 1)} />
        <div style={{ width: 80 }}>
          <NNoticePill text={`${count} videos found`} count={count} onTap={tap} />
        </div>
      </State>
      <State name="Watched">
        {[-0.2, 0.4, 1.7].map((value) => (
          <div
            key={value}
            style={{ position: "relative", width: 110, height: 62, overflow: "hidden", borderRadius: 8 }}
          >
            <NTitleCover title={`Watched ${value}`} showText={false} />
            <NProgressStrip value={value} />
          </div>
        ))}
      </State>
    </DemoPage>
  );
}
