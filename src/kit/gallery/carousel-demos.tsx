/*
 * Shows the hero carousel and the preview box with fixed slides, and plays a drawn film instead of
 * a real trailer. Mute, preview and play switches live in React state here and go down as props,
 * while callbacks from the components come back as text in an output element. The film reports
 * start, progress and end through the request that the carousel hands to its preview builder.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NHeroCarousel, type PreviewRequest } from "../content/titles/hero-carousel.tsx";
import type { HeroSlide } from "../content/titles/hero-slide.ts";
import { NPreviewBox } from "../content/titles/preview-box.tsx";
import { DemoPage, State } from "./demo-page.tsx";
import { lostPicture, scene } from "./scenes.ts";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Carousel: () => <Carousel />,
  "Preview box": () => <Previews />,
};

/**
 * The entries differ in which fields they fill: a wide picture with a preview, a portrait picture,
 * no picture at all, and a picture taken from `lostPicture`. The "One slide" state takes the first
 * entry, so keep the fullest one there.
 */
const slides: readonly HeroSlide[] = [
  {
    title: "Seven days on the river",
    eyebrow: "Chosen for you",
    badge: "Movie",
    rating: "8.7",
    subtitle: "2024 · Documentary",
    image: scene("wide", 1920, 1080),
    images: [{ image: scene("wide", 1920, 1080), width: 1920, height: 1080 }],
    hasPreview: true,
  },
  { title: "A tall poster only", badge: "Series", image: scene("dk", 600, 900), imageWidth: 600, imageHeight: 900 },
  { title: "夜行列车", eyebrow: "新片", rating: "9.1" },
  { title: "Its picture is lost", subtitle: "Short", image: lostPicture },
];

const labels = {
  muteLabel: "Mute",
  unmuteLabel: "Unmute",
  trailerLabel: "Trailer",
  playLabel: "Play",
  detailsLabel: "Details",
};

function Carousel() {
  const [muted, setMuted] = useState(true);
  const [log, setLog] = useState("");
  // While this is false the carousel gets null instead of a builder. When true, the builder keys
  // the film by slide index, so another slide mounts a new film that counts from 0 again.
  const [previews, setPreviews] = useState(false);
  return (
    <DemoPage title="Carousel">
      <div style={{ padding: 16 }}>
        <NHeroCarousel
          {...labels}
          slides={slides}
          autoPreview
          muted={muted}
          onToggleMute={() => setMuted(!muted)}
          onPlay={(index) => setLog(`play ${index}`)}
          onDetails={(index) => setLog(`details ${index}`)}
          onChanged={(index) => setLog(`slide ${index}`)}
          previewBuilder={previews ? (index, request) => <FakeFilm key={index} {...request} /> : null}
        />
      </div>
      <State name="Try">
        <NActionButton
          label={previews ? "No previews" : "Previews"}
          size="compact"
          onPressed={() => setPreviews(!previews)}
        />
        <output>{log}</output>
      </State>
      <State name="Loading" wide>
        <NHeroCarousel {...labels} slides={[]} loading autoPreview={false} muted onPlay={() => {}} />
      </State>
      <State name="One slide" wide>
        <NHeroCarousel {...labels} slides={slides.slice(0, 1)} autoPreview={false} muted onPlay={() => {}} />
      </State>
    </DemoPage>
  );
}

/** Plays for three seconds. */
function FakeFilm(request: PreviewRequest) {
  const latest = useRef(request);
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    // The updater form is needed because this effect runs with an empty dependency list: a
    // captured `seconds` would stay 0 and the count would stop at 0.5.
    const timer = setInterval(() => setSeconds((passed) => passed + 0.5), 500);
    return () => clearInterval(timer);
  }, []);
  // Runs after the first render and after each tick. At 0 it reports progress 0 before any start;
  // at 0.5 the start comes first, then 0.5 / 3.5, about 0.14; at 3.5 progress reaches 1 before
  // completion is told. The exact comparisons work because steps of 0.5 have no rounding error in
  // binary.
  useEffect(() => {
    const { onStarted, onProgress, onCompleted } = latest.current;
    if (seconds === 0.5) onStarted();
    onProgress(seconds / 3.5);
    if (seconds === 3.5) onCompleted();
  }, [seconds]);
  const hue = seconds * 60;
  return <div style={{ height: "100%", background: `linear-gradient(${hue}deg, hsl(${hue} 70% 30%), #000)` }} />;
}

function Previews() {
  const [muted, setMuted] = useState(true);
  const [plays, setPlays] = useState(true);
  const [log, setLog] = useState("");
  // Spread into the three boxes, so muting one changes the badge and the sound button of the
  // others too. What they log appears in the first state.
  const common = {
    title: "Seven days on the river",
    badgeLabel: muted ? "Trailer · muted" : "Trailer",
    muted,
    onToggleMute: () => setMuted(!muted),
    muteLabel: "Mute",
    unmuteLabel: "Sound on",
    onFullScreen: () => setLog("full screen"),
    fullScreenLabel: "Full screen",
    closeLabel: "Close",
    onClose: () => setLog("closed"),
  };
  const film = <div style={{ height: "100%", background: "linear-gradient(120deg, #134e5e, #71b280)" }} />;
  return (
    <DemoPage title="Preview box">
      <State name="Playing" wide>
        <NPreviewBox
          {...common}
          banner={scene("wide", 1920, 1080)}
          preview={film}
          previewShown={plays}
          progress={0.4}
        />
        <NActionButton label={plays ? "Stop" : "Play"} size="compact" onPressed={() => setPlays(!plays)} />
        <output>{log}</output>
      </State>
      <State name="A poster" wide>
        <NPreviewBox {...common} poster={scene("dk", 600, 900)} previewShown={false} />
      </State>
      <State name="No picture" wide>
        <NPreviewBox {...common} previewShown={false} />
      </State>
    </DemoPage>
  );
}
