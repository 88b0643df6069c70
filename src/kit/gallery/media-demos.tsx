import type { ReactNode } from "react";
import { NPosterCard } from "../content/poster-card.tsx";
import { NTitleCover } from "../content/title-cover.tsx";
import { DemoPage, State } from "./demo-page.tsx";
import { lostPicture, scene } from "./scenes.ts";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Posters: () => <Posters />,
};

const tap = () => {};
const grid = { display: "grid", gridTemplateColumns: "repeat(auto-fill, minmax(112px, 1fr))", gap: 12 };
const titles = ["Night Train", "The Lighthouse Keeper's Daughter", "夜行列车", "Up", "Anticonstitutionally yours"];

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
          <NPosterCard title="A folder" placeholderIcon={0xe1a5} {...tall} />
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

const tall = { aspectRatio: 2 / 3, onTap: tap };
const pills = { ...tall, badge: "Movie", meta: "8.7", footnote: "Episode 12 of 24" };
