import { BrandPack } from "../brand/brand-pack.ts";
import { deviceFacts, type TargetPlatform } from "../toolkit/device-facts.ts";

/** The family of a skin: it decides the shapes of everything that the app draws itself, and mostly the colours. */
export type NStyle = "nebula" | "aurora" | "mono";

/** All skins in the order in which they are offered; some exist on certain platforms only. */
const skins: readonly [id: string, platforms?: readonly TargetPlatform[]][] = [
  ["nebula"],
  ["aurora"],
  ["gold"],
  ["liquid"],
  ["mica"],
  ["arc", ["windows", "macOS"]],
  ["mono", ["android", "iOS"]],
];

export function allowedSkinIds(): readonly string[] {
  const { platform } = deviceFacts.value;
  return skins.filter(([, platforms]) => platforms?.includes(platform) ?? true).map(([id]) => id);
}

/** The skin that applies: the user's choice, else the brand's, as far as this device may use it. */
export function resolveSkinId(chosen: string | null): string {
  const allowed = allowedSkinIds();
  return [chosen, BrandPack.current.defaultSkin].find((id) => id !== null && allowed.includes(id)) ?? allowed[0]!;
}

/** Whether the skin brings colours and surfaces that its family doesn't have. */
export function hasOwnLook(skinId: string): boolean {
  return ["gold", "liquid", "mica"].includes(skinId);
}

export function skinStyleFor(skinId: string): NStyle {
  if (skinId === "mono") return "mono";
  return skinId === "aurora" || skinId === "mica" ? "aurora" : "nebula";
}
