import { fnv1a } from "../formats/hashes.ts";
import { encodeUtf8 } from "../formats/utf8.ts";
import { ArmorModeResolver } from "./armor-mode-resolver.ts";
import type { ArmorSettings } from "./armor-settings.ts";
import type { FpItem } from "./armor-vocabulary.ts";

/** What the page engine is to show to sites, as JSON; null for the real device. */
export function buildIdentityDocument(settings: ArmorSettings): string | null {
  const { activeIdentity: identity, level } = settings;
  const resolver = new ArmorModeResolver(() => settings.allow);
  const modes = resolver.modesFor(identity, level);
  if (Object.values(modes).every((mode) => mode === "pass")) return null;
  const unified = <Item extends FpItem>(item: Item) =>
    modes[item] === "unify" ? resolver.unifiedValueFor(item, identity.values) : null;
  const seed = (name: string) => noiseSeedOf(`${identity.seed ?? identity.id}/${name}`);
  const noise = (name: string) => ({ noiseEnabled: true, noiseSeed: seed(name) });

  const [timezone, languages] = [unified("tz"), unified("lang")];
  const [webgl, screen, hardware] = [unified("webgl"), unified("screen"), unified("hw")];
  const platform = unified("hints") ?? unified("ua");
  const canvas = modes.canvas === "noise" && noise("canvas");
  return JSON.stringify({
    id: identity.id,
    ...(timezone !== null && { timezone }),
    ...(languages !== null && { languages }),
    fingerprint: {
      ...(canvas && { canvas, canvasV2: canvas }),
      ...(modes.audio === "noise" && { audio: noise("audio") }),
      ...(modes.media !== "pass" && { mediaDevices: { idRandomizationEnabled: true, idSeed: seed("media") } }),
      ...(webgl && { webGL: webgl }),
      ...(screen && {
        screen: { width: screen.w, height: screen.h, colorDepth: 24, devicePixelRatio: screen.dpr },
      }),
      ...(hardware && { hardware: { concurrency: hardware.cores, deviceMemoryGb: hardware.memoryGb } }),
      ...(platform && { uach: { platform: platform.platform, platformVersion: platform.osVersion } }),
    },
  });
}

/** 31 bits. */
export function noiseSeedOf(text: string): number {
  return fnv1a(encodeUtf8(text)) & 0x7fffffff;
}
