import type { LottiePlayer } from "lottie-web";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import { reportError } from "../../toolkit/error-reporter.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useOwned, useSelected, useValue } from "../../toolkit/use-value.ts";
import { type AnimationFile, NMascotAnimationState, type NMascotMood } from "./mascot-animation-state.ts";
import styles from "./mascot-image.module.css";

/** The animation and what draws it. */
interface Composition {
  readonly file: AnimationFile;
  readonly player: LottiePlayer;
}

/** How much larger than the still picture the animation is: it has room for hops around the same drawing. */
const ROOM = 1.12;

let composition: Promise<Composition> | null = null;

/** The composition of all mascots, loaded when the first one moves. After a failure the next mascot tries again. */
export function mascotComposition(): Promise<Composition> {
  composition ??= loadComposition().catch((error: unknown) => {
    composition = null;
    throw error;
  });
  return composition;
}

async function loadComposition(): Promise<Composition> {
  const [response, { default: player }] = await Promise.all([
    fetch(new URL("../../../assets/brand/mascot.json", import.meta.url)),
    import("lottie-web/build/player/lottie_light.js"),
  ]);
  if (!response.ok) throw new Error(`mascot animation: status ${response.status}`);
  return { file: await response.json(), player: player as unknown as LottiePlayer };
}

/** The mascot in motion, or `fallback` while and where it can't move. */
export function NMascotAnimation(props: { mood: NMascotMood; size: number; fallback: ReactNode }) {
  const [loaded, setLoaded] = useState<Composition | null>(null);
  useEffect(() => {
    let isWanted = true;
    mascotComposition().then((result) => isWanted && setLoaded(result), reportMascotError);
    return () => {
      isWanted = false;
    };
  }, []);
  if (loaded === null) return props.fallback;
  const fail = (error: unknown) => {
    reportMascotError(error);
    setLoaded(null);
  };
  return <MovingMascot composition={loaded} mood={props.mood} size={props.size} onFailure={fail} />;
}

function MovingMascot(props: {
  composition: Composition;
  mood: NMascotMood;
  size: number;
  onFailure: (error: unknown) => void;
}) {
  const { composition, mood, size, onFailure } = props;
  const { file, player } = composition;
  const context = useUiContext();
  const frame = useRef<HTMLDivElement>(null);
  const state = useOwned(() => new NMascotAnimationState(file));
  const fail = useRef(onFailure);

  useLayoutEffect(() => {
    const container = frame.current!;
    const drawing = player.loadAnimation({ container, animationData: file, loop: false, autoplay: false });
    const draw = () => drawing.goToAndStop(state.controller.value * (file.op - file.ip), true);
    const unsubscribe = state.controller.subscribe(draw);
    const flick = () => state.flickEar();
    // Only a game for the finger: to everybody else the mascot is a picture.
    container.addEventListener("click", flick);
    return () => {
      unsubscribe();
      container.removeEventListener("click", flick);
      drawing.destroy();
    };
  }, [file, player, state]);
  useLayoutEffect(() => {
    try {
      state.playMood(mood);
    } catch (error) {
      fail.current(error);
    }
  }, [state, mood]);

  const tickersEnabled = useValue(context.tickersEnabled);
  const reducedMotion = useSelected(deviceFacts, (facts) => facts.value.reducedMotion);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the driver reads both for itself.
  useEffect(() => state.driver.setEnabled(context), [state, context, tickersEnabled, reducedMotion]);

  const height = ROOM * size;
  return <div ref={frame} className={styles.moving} style={{ width: (height * file.w) / file.h, height }} />;
}

function reportMascotError(error: unknown): void {
  reportError(error, "while loading the mascot animation (falling back to the still image)");
}
