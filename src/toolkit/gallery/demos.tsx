/*
 * Builds four screens that put the toolkit to use: animation and painting, cached pictures, text
 * measuring, and the facts of the device. Each keeps its own state, and several write what the
 * toolkit did into data attributes or marked elements, where it can be compared with what the
 * browser shows. The picture sources and their colour belong to the module instead, so a changed
 * colour outlasts the screen on which it was changed.
 */
import { useRef, useState } from "react";
import { appLifecycle } from "../app-lifecycle.ts";
import { systemClock } from "../clock.ts";
import { cubicBezier } from "../curves.ts";
import { deviceFacts } from "../device-facts.ts";
import { setImmersive } from "../full-screen.tsx";
import { measureText, type TextStyle } from "../measure-text.tsx";
import { type Paint, Painter } from "../painter.tsx";
import { type PictureSource, pictureAt } from "../picture-cache.ts";
import { Picture, pictures } from "../pictures.tsx";
import { useUiContext } from "../ui-context.tsx";
import { useAnimation, useMotion, useTicker } from "../use-animation.tsx";
import { useNotifier, useValue } from "../use-value.ts";

/**
 * The second control point lies above 1, so the curve runs about 4 percent past its end before it
 * settles: over 240 pixels the ball reaches about 250 and comes back.
 */
const overshoot = cubicBezier(0.2, 0.9, 0.25, 1.15);

export function MotionDemo() {
  const { navigator } = useUiContext();
  const [running, setRunning] = useState(false);
  const [colour, setColour] = useState("#3e89fc");
  const paints = useRef(0);
  const canvas = useRef<HTMLDivElement>(null);
  const ball = useRef<HTMLDivElement>(null);
  const jump = useAnimation({ durationMs: 400 });
  useMotion(ball, jump, (value) => ({ transform: `translateX(${overshoot(value) * 240}px)` }));
  const turn = useAnimation({ durationMs: 2000 });
  const ticks = useRef<HTMLSpanElement>(null);
  // Writes straight into the span, so that no frame costs a React render. A later render leaves
  // the number alone, because the span's child is the same "0" each time.
  useTicker(running, (elapsed) => {
    ticks.current!.textContent = String(Math.round(elapsed));
  });

  // `turn` is read while painting, so its movement needs no render. `colour` is captured from the
  // render, which is why it is listed in the Painter's inputs.
  const paint: Paint = (context, { width, height }) => {
    // A ref and not state: setting state here would make each painting ask for another render.
    canvas.current!.dataset.paints = String(++paints.current);
    context.strokeStyle = colour;
    context.lineWidth = 8;
    // The arc grows from 0.2π at value 0 to the full 2π at value 1, so there is something to see
    // even at the start. The radius leaves 8 pixels to the edge, of which the 8 pixel wide line
    // takes 4.
    context.arc(width / 2, height / 2, height / 2 - 8, 0, Math.PI * (0.2 + 1.8 * turn.value));
    context.stroke();
  };
  const toggle = () => {
    setRunning(!running);
    // `running` is still the value of the render that made this function, so true means that the
    // press stops the movement.
    if (running) turn.stop();
    else void turn.repeat({ reverse: true });
  };
  return (
    <main className="page">
      <h1>Motion</h1>
      <div ref={ball} className="ball" data-testid="ball" />
      <button type="button" onClick={() => (jump.value === 0 ? jump.forward() : jump.reverse())}>
        Jump
      </button>
      <div ref={canvas} className="art" data-testid="art">
        <Painter paint={paint} inputs={[colour]} repaint={turn} />
      </div>
      <button type="button" onClick={toggle}>
        {running ? "Stop" : "Run"}
      </button>
      <button type="button" onClick={() => setColour(colour === "#3e89fc" ? "#de78fc" : "#3e89fc")}>
        Change colour
      </button>
      <button type="button" onClick={() => navigator.push({ build: () => <main className="page">Over it</main> })}>
        Cover
      </button>
      <p>
        Running for <span ref={ticks}>0</span> ms
      </p>
    </main>
  );
}

/** A picture of `size` × `size` pixels, made here; a new `colour` stands for a file that has changed. */
function drawnPicture(key: string, size: number, colour: () => string): PictureSource {
  return {
    key,
    async read() {
      // The canvas is half as high as it is wide, 1600 by 800 for the large picture; the rest of
      // the filled square is cut off.
      const canvas = new OffscreenCanvas(size, size / 2);
      const context = canvas.getContext("2d")!;
      // The colour is asked for at each read, since the source and its key stay the same when it
      // changes.
      context.fillStyle = colour();
      context.fillRect(0, 0, size, size);
      return canvas.convertToBlob();
    },
  };
}

let colour = "#de78fc";
const cover = { width: 192, height: 192 };
const large = drawnPicture("large", 1600, () => colour);
/**
 * This SVG has a viewBox but neither width nor height: it has a shape, but no size in pixels of
 * its own.
 */
const vector: PictureSource = {
  key: "vector",
  read: async () =>
    new Blob(
      ['<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><circle cx="5" cy="5" r="4" fill="#3e89fc"/></svg>'],
      {
        type: "image/svg+xml",
      },
    ),
};
/**
 * Reading this succeeds; it is decoding the bytes as a picture that fails, which brings up the
 * fallback.
 */
const damaged: PictureSource = { key: "damaged", read: async () => new Blob(["no picture"]) };
/** The browser test serves this picture. */
const huge = pictureAt("huge.jpg");

export function PictureDemo() {
  const change = () => {
    // The colour changes before the eviction, so that a read that follows it draws the new one.
    // Without the eviction the unchanged key would still stand for the old picture.
    colour = colour === "#de78fc" ? "#3e89fc" : "#de78fc";
    pictures.evict("large");
  };
  return (
    <main className="page">
      <h1>Pictures</h1>
      <Picture source={large} cover={cover} label="Large" className="picture" placeholder={<p>Loading</p>} />
      <Picture source={vector} cover={cover} label="Vector" className="picture" />
      <Picture source={damaged} label="Damaged" className="picture" fallback={<p>No picture</p>} />
      <Picture source={huge} label="Huge" className="picture" fallback={<p>Too large</p>} />
      <button type="button" onClick={change}>
        Change the large one
      </button>
    </main>
  );
}

const words = "Pictures and words 图片和文字 go over several lines when there is little room for them";
/**
 * A line height without a unit multiplies the font size: 14 × 1.5 makes lines of 21 pixels, so
 * three lines are 63 high.
 */
const style: TextStyle = { fontSize: 14, lineHeight: 1.5, fontWeight: 700 };

export function TextDemo() {
  const narrow = measureText(words, style, 200);
  // Without a maximum width the text stays on one line, as `nowrap` makes the span below do.
  const whole = measureText(words, style);
  return (
    <main className="page">
      <h1>Texts</h1>
      <p data-testid="narrow" data-measured={JSON.stringify(narrow)} style={{ ...style, width: 200, margin: 0 }}>
        {words}
      </p>
      <span data-testid="whole" data-measured={JSON.stringify(whole)} style={{ ...style, whiteSpace: "nowrap" }}>
        {words}
      </span>
    </main>
  );
}

export function DeviceDemo() {
  const facts = useValue(deviceFacts);
  const { state } = useNotifier(appLifecycle);
  const [beats, setBeats] = useState(0);
  return (
    <main className="page">
      <h1>Device</h1>
      <pre data-testid="facts">{JSON.stringify(facts, null, 1)}</pre>
      <p>
        The app is {state}. Beats: <span data-testid="beats">{beats}</span>
      </p>
      <button type="button" onClick={() => systemClock.every(50, () => setBeats((count) => count + 1))}>
        Start beats
      </button>
      <button
        type="button"
        onClick={() => {
          // The second call comes before the browser has entered full screen, so it finds no
          // element to leave and just records that full screen is no longer wanted. When the
          // request succeeds, its callback sees that and leaves.
          setImmersive(true);
          setImmersive(false);
        }}
      >
        Full screen and back at once
      </button>
    </main>
  );
}
