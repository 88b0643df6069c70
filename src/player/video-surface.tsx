import { useEffect } from "react";
import { FilmCanvas, type FilmPicture } from "../platform/media/film-canvas.tsx";
import type { FilmSize } from "../platform/media/media-calls.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { useValue } from "../toolkit/use-value.ts";
import type { PlayerController } from "./player-controller.ts";
import styles from "./video-surface.module.css";

/** The pictures of a playback and the words that belong to them. Nobody watches a film in an app that is out of sight. */
export function VideoSurface(props: {
  controller: PlayerController;
  size: FilmSize | null;
  playing: boolean;
  fit: "contain" | "cover";
  onPicture?: (picture: FilmPicture) => void;
}) {
  const { controller, size, playing, fit, onPicture } = props;
  const subtitle = useValue(controller.subtitle);
  useEffect(() => appLifecycle.onPause(() => controller.pause().catch(() => {})), [controller]);
  useWakeLock(playing);
  return (
    <div className={styles.surface}>
      <FilmCanvas player={controller.videoOutput} size={size} cover={fit === "cover"} onPicture={onPicture} />
      {subtitle && (
        <div className={styles.subtitle}>
          <span>{subtitle}</span>
        </div>
      )}
    </div>
  );
}

/** Keeps the screen from going dark. */
function useWakeLock(isOn: boolean): void {
  useEffect(() => {
    if (!isOn || !("wakeLock" in navigator)) return;
    const lock = navigator.wakeLock.request("screen");
    // Where it is refused, the screen does as it always does.
    lock.catch(() => {});
    return () => void lock.then((held) => held.release()).catch(() => {});
  }, [isOn]);
}
