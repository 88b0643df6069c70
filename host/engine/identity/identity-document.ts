/** What pages are told of this device instead of the truth. What is null stays as it is. */
export interface Identity {
  readonly timezone: string | null;
  readonly languages: readonly string[] | null;
  readonly hints: { readonly platform: string; readonly platformVersion: string } | null;
  readonly disguise: Disguise;
}

/** The part that only a script in the page itself can bring about. */
export interface Disguise {
  readonly languages: readonly string[] | null;
  /** Seeds of noise, the same for the same identity. */
  readonly canvas: number | null;
  readonly audio: number | null;
  readonly mediaDevices: number | null;
  readonly webgl: { readonly vendor: string; readonly renderer: string } | null;
  readonly screen: {
    readonly width: number;
    readonly height: number;
    readonly colorDepth: number;
    readonly devicePixelRatio: number;
  } | null;
  readonly hardware: { readonly concurrency: number; readonly deviceMemoryGb: number } | null;
}

export const noDisguise: Disguise = {
  languages: null,
  canvas: null,
  audio: null,
  mediaDevices: null,
  webgl: null,
  screen: null,
  hardware: null,
};

/** Reads the app's document. Entries of the wrong shape are left out; null or a broken text is no identity. */
export function parseIdentity(document: string | null): Identity | null {
  const root = document === null ? null : record(tryParse(document));
  if (!root) return null;
  const { timezone, languages } = root;
  const { canvas, audio, mediaDevices, webGL, screen, hardware, uach } = record(root.fingerprint) ?? {};
  const seed = (value: unknown, enabled: string, key: string) => {
    const entry = record(value);
    return entry?.[enabled] === true && typeof entry[key] === "number" ? entry[key] : null;
  };
  const tags = Array.isArray(languages) && languages.every((tag) => typeof tag === "string") ? languages : null;
  return {
    timezone: typeof timezone === "string" ? timezone : null,
    languages: tags,
    hints: fields(uach, { platform: "string", platformVersion: "string" }),
    disguise: {
      languages: tags,
      canvas: seed(canvas, "noiseEnabled", "noiseSeed"),
      audio: seed(audio, "noiseEnabled", "noiseSeed"),
      mediaDevices: seed(mediaDevices, "idRandomizationEnabled", "idSeed"),
      webgl: fields(webGL, { vendor: "string", renderer: "string" }),
      screen: fields(screen, {
        width: "number",
        height: "number",
        colorDepth: "number",
        devicePixelRatio: "number",
      }),
      hardware: fields(hardware, { concurrency: "number", deviceMemoryGb: "number" }),
    },
  };
}

function tryParse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function record(value: unknown): Record<string, unknown> | null {
  return typeof value === "object" && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null;
}

type Types = Readonly<Record<string, "string" | "number">>;
type FieldsOf<T extends Types> = { [K in keyof T]: T[K] extends "string" ? string : number };

/** The named fields when all are there with their types. */
function fields<const T extends Types>(value: unknown, types: T): FieldsOf<T> | null {
  const entry = record(value);
  if (!entry || Object.entries(types).some(([key, type]) => typeof entry[key] !== type)) return null;
  return Object.fromEntries(Object.keys(types).map((key) => [key, entry[key]])) as FieldsOf<T>;
}
