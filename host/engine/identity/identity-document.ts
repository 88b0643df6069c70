import { membersOf, readJson } from "../../../src/formats/json.ts";
import { toldMemory } from "../../../src/platform/engine/told-memory.ts";

/**
 * The device that sites are shown instead of this one. What is null stays as it is.
 *
 * Chromium itself tells most of it; the rest is the disguise.
 */
export interface Identity {
  /** Whether the person hasn't chosen the identity: then its noise is another one with every start. */
  readonly isAutomatic: boolean;
  readonly timezone: string | null;
  readonly languages: readonly string[] | null;
  readonly hints: { readonly platform: string; readonly platformVersion: string } | null;
  readonly disguise: Disguise;
}

/** What Chromium tells pages and servers. */
export interface ToldDevice extends Pick<Identity, "hints"> {
  /** "" for the machine's own. */
  readonly timezone: string;
  readonly languages: readonly string[];
}

/** The part of an identity that only a script in the page itself can bring about. */
export interface Disguise {
  /** Seeds of noise, the same for the same identity. */
  readonly canvas: number | null;
  readonly audio: number | null;
  readonly webgl: { readonly vendor: string; readonly renderer: string } | null;
  readonly screen: {
    readonly width: number;
    readonly height: number;
    readonly colorDepth: number;
    readonly devicePixelRatio: number;
  } | null;
  readonly hardware: { readonly concurrency: number; readonly deviceMemoryGb: number } | null;
}

export const noDisguise: Disguise = { canvas: null, audio: null, webgl: null, screen: null, hardware: null };

/** Reads the app's document. Entries of the wrong shape are left out; null or a broken text is no identity. */
export function parseIdentity(document: string | null): Identity | null {
  const root = membersOf(readJson(document));
  if (!root) return null;
  const { id, timezone, languages } = root;
  // Cameras and microphones keep their ids: Chromium makes up others for each site, and sites remember them.
  const { canvas, audio, webGL, screen, hardware, uach } = membersOf(root.fingerprint) ?? {};
  const seed = (value: unknown) => {
    const entry = membersOf(value);
    return entry?.noiseEnabled === true && typeof entry.noiseSeed === "number" ? entry.noiseSeed : null;
  };
  const hints = fields(uach, { platform: "string", platformVersion: "string" });
  const device = fields(hardware, { concurrency: "number", deviceMemoryGb: "number" });
  return {
    isAutomatic: id === "auto",
    timezone: typeof timezone === "string" ? timezone : null,
    languages: Array.isArray(languages) && languages.every((tag) => typeof tag === "string") ? languages : null,
    hints: hints && { ...hints, platformVersion: toldVersion(hints.platformVersion) },
    disguise: {
      canvas: seed(canvas),
      audio: seed(audio),
      webgl: fields(webGL, { vendor: "string", renderer: "string" }),
      screen: fields(screen, {
        width: "number",
        height: "number",
        colorDepth: "number",
        devicePixelRatio: "number",
      }),
      hardware: device && { ...device, deviceMemoryGb: toldMemory(device.deviceMemoryGb) },
    },
  };
}

/** Browsers tell three numbers. */
function toldVersion(version: string): string {
  return [...version.split("."), "0", "0"].slice(0, 3).join(".");
}

type Types = Readonly<Record<string, "string" | "number">>;
type FieldsOf<T extends Types> = { [K in keyof T]: T[K] extends "string" ? string : number };

/** The named fields when all are there with their types. */
function fields<const T extends Types>(value: unknown, types: T): FieldsOf<T> | null {
  const entry = membersOf(value);
  if (!entry || Object.entries(types).some(([key, type]) => typeof entry[key] !== type)) return null;
  return Object.fromEntries(Object.keys(types).map((key) => [key, entry[key]])) as FieldsOf<T>;
}
