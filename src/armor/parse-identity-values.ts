import { membersOf } from "../formats/json.ts";
import { type ArmorIdentity, IdentityValues } from "./armor-identity.ts";

/** Stored values that no device has. */
export class IdentityFormatError extends Error {
  override readonly name = "IdentityFormatError";
}

/** Throws an `IdentityFormatError` for the first field that is missing or out of its range. */
export function parseIdentityValues(json: unknown): IdentityValues {
  const values = objectOf(json, "values");
  const { timezone, languages } = values;
  const tags = Array.isArray(languages) ? languages.filter((tag) => typeof tag === "string" && tag !== "") : [];
  const uaPlatform = textOf(values, "uaPlatform");
  const osVersion = textOf(values, "osVersion");
  const screen = objectOf(values.screen, "screen");
  const { dpr } = screen;
  if (typeof dpr !== "number" || !Number.isFinite(dpr)) throw new IdentityFormatError("missing number dpr");
  if (dpr < 0.5 || dpr > 5) throw new IdentityFormatError("dpr out of range");
  return new IdentityValues({
    uaPlatform,
    osVersion,
    screen: { w: integerOf(screen, "w", 1, 100_000), h: integerOf(screen, "h", 1, 100_000), dpr },
    fontSet: textOf(values, "fontSet"),
    fontCount: integerOf(values, "fontCount", 0, 10_000),
    webglVendor: textOf(values, "webglVendor"),
    webglRenderer: textOf(values, "webglRenderer"),
    cores: integerOf(values, "cores", 1, 128),
    memoryGb: integerOf(values, "memoryGb", 1, 1024),
    mics: integerOf(values, "mics", 0, 16),
    cams: integerOf(values, "cams", 0, 16),
    timezone: typeof timezone === "string" && timezone !== "" ? timezone : null,
    languages: tags.length > 0 ? tags : null,
  });
}

export function isValidFixedIdentity({ id, kind, seed, values }: ArmorIdentity): boolean {
  if (kind !== "fixed" || id === "" || !seed || !values) return false;
  try {
    parseIdentityValues(values.toJson());
    return true;
  } catch (error) {
    if (error instanceof IdentityFormatError) return false;
    throw error;
  }
}

function objectOf(json: unknown, key: string): Readonly<Record<string, unknown>> {
  const object = membersOf(json);
  if (!object) throw new IdentityFormatError(`${key} is not an object`);
  return object;
}

function textOf(json: Readonly<Record<string, unknown>>, key: string): string {
  const value = json[key];
  if (typeof value !== "string" || value === "") throw new IdentityFormatError(`missing string ${key}`);
  return value;
}

function integerOf(json: Readonly<Record<string, unknown>>, key: string, least: number, most: number): number {
  const value = json[key];
  if (typeof value !== "number" || !Number.isFinite(value)) throw new IdentityFormatError(`missing int ${key}`);
  const integer = Math.trunc(value);
  if (integer < least || integer > most) throw new IdentityFormatError(`${key} out of range`);
  return integer;
}
