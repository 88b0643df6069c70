import { useCallback, useSyncExternalStore } from "react";
import type { Listener } from "../../toolkit/change-notifier.ts";
import { useSelected } from "../../toolkit/use-value.ts";
import type { ArmorController } from "../armor-controller.ts";

/** Draws the component again when anything of the armor changes, but once a frame: sites read many things at once. */
export function useArmor(armor: ArmorController): void {
  const subscribe = useCallback(
    (listener: Listener) => {
      let frame = 0;
      const draw = () => {
        frame = 0;
        listener();
      };
      const stop = armor.subscribe(() => {
        frame ||= requestAnimationFrame(draw);
      });
      return () => {
        stop();
        cancelAnimationFrame(frame);
      };
    },
    [armor],
  );
  useSyncExternalStore(subscribe, () => armor.version);
}

/** For what depends on a person's choices and device only, not on what sites read. */
export function useArmorSettings(armor: ArmorController): void {
  useSelected(armor, () => armor.settings);
  useSelected(armor, () => armor.kernelConnected);
  useSelected(armor, () => armor.isArmorReadOnly);
  useSelected(armor, () => armor.view);
}
