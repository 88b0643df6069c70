import { membersOf } from "../formats/json.ts";
import { ArmorIdentity, autoIdentity, realIdentity } from "./armor-identity.ts";
import { armorHostKey } from "./armor-mode-resolver.ts";
import { type ArmorLevel, armorLevels, type FpIdentityKind, fpIdentityKinds } from "./armor-vocabulary.ts";
import { consistencyFindings } from "./identity-consistency.ts";
import { valuesFromSeed } from "./identity-generator.ts";
import { IdentityFormatError, parseIdentityValues } from "./parse-identity-values.ts";

/** The only purpose so far for which an identity is chosen: all web pages. */
const PROFILE = "profile";

/**
 * What a person has chosen of the armor.
 *
 * Each method that changes something answers whether it did; a frozen copy refuses all changes.
 */
export class ArmorSettings {
  #level: ArmorLevel = "standard";
  readonly frozen: boolean;
  /** Written by a later version of the app: it is used as far as it is understood, and stays as it is. */
  readonly newerSchema: boolean;
  /** Parts of the stored document were unusable, and have been dropped or made anew. */
  readonly repaired: boolean;
  #identities: readonly ArmorIdentity[] = [autoIdentity, realIdentity];
  /** The id of the identity in use for each purpose; the automatic one is never named. */
  readonly #active: Map<string, string>;
  readonly #allow: Set<string>;

  private constructor(
    flags: { frozen: boolean; newerSchema: boolean; repaired: boolean },
    active: ReadonlyMap<string, string>,
    allow: Iterable<string>,
  ) {
    this.frozen = flags.frozen;
    this.newerSchema = flags.newerSchema;
    this.repaired = flags.repaired;
    this.#active = new Map(active);
    this.#allow = new Set(allow);
  }

  /** Takes what can be used of the stored document; null when there is none yet. */
  static fromJson(json: unknown): ArmorSettings {
    const document = membersOf(json) ?? {};
    let repaired = json !== null && membersOf(json) === null;
    const given = <T>(key: string, read: (value: unknown) => T | null): T | null => {
      const value = document[key] ?? null;
      const result = value === null ? null : read(value);
      if (value !== null && result === null) repaired = true;
      return result;
    };
    const listOf = (value: unknown) => (Array.isArray(value) ? (value as unknown[]) : null);

    const level = given("level", (value) => armorLevels.find((name) => name === value) ?? null) ?? "standard";

    const identities = [autoIdentity, realIdentity];
    for (const entry of given("identities", listOf) ?? []) {
      const whole = identityFromJson(entry);
      const identity = whole ?? identityFromJson(entry, true);
      // The built-in ones stand in the file, too, and aren't read from there.
      if (identity && identity.kind !== "fixed") continue;
      const isNew = identity !== null && !identities.some(({ id }) => id === identity.id);
      if (isNew) identities.push(identity);
      if (!whole || !isNew) repaired = true;
    }

    const active = new Map<string, string>();
    for (const [purpose, id] of Object.entries(given("active", membersOf) ?? {})) {
      const isKnown = id !== autoIdentity.id && identities.some((identity) => identity.id === id);
      if (isKnown) active.set(purpose, id as string);
      else repaired = true;
    }

    const allow = new Set<string>();
    for (const site of given("allow", listOf) ?? []) {
      const key = typeof site === "string" ? armorHostKey(site) : "";
      if (key !== "") allow.add(key);
      if (key !== site || key === "") repaired = true;
    }

    const flags = { frozen: false, newerSchema: schemaOf(document) > 1, repaired };
    const settings = new ArmorSettings(flags, active, allow);
    settings.#level = level;
    settings.#identities = identities;
    return settings;
  }

  toJson(): Record<string, unknown> {
    const withoutValues = ({ kind, id, name, binding }: ArmorIdentity) => ({ id, name, kind, binding });
    return {
      schema: 1,
      level: this.#level,
      identities: this.#identities.map((one) => (one.kind === "fixed" ? one.toJson() : withoutValues(one))),
      active: this.#active,
      allow: [...this.#allow].sort(),
    };
  }

  frozenCopy(): ArmorSettings {
    const copy = new ArmorSettings({ ...this, frozen: true }, this.#active, this.#allow);
    copy.#level = this.#level;
    copy.#identities = this.#identities;
    return copy;
  }

  get level(): ArmorLevel {
    return this.#level;
  }

  /** The automatic one, the real device, then those that were made up. */
  get identities(): readonly ArmorIdentity[] {
    return this.#identities;
  }

  /** The keys of the sites that see the real device. */
  get allow(): ReadonlySet<string> {
    return this.#allow;
  }

  identityById(id: string): ArmorIdentity | null {
    return this.#identities.find((identity) => identity.id === id) ?? null;
  }

  get activeIdentity(): ArmorIdentity {
    return this.identityById(this.#active.get(PROFILE) ?? autoIdentity.id) ?? autoIdentity;
  }

  setLevel(level: ArmorLevel): boolean {
    if (this.frozen || level === this.#level) return false;
    this.#level = level;
    return true;
  }

  bindIdentity(id: string): boolean {
    if (this.frozen || !this.identityById(id)) return false;
    if (id === autoIdentity.id) return this.clearBinding();
    if (this.#active.get(PROFILE) === id) return false;
    this.#active.set(PROFILE, id);
    return true;
  }

  /** The automatic identity is in use again. */
  clearBinding(): boolean {
    return !this.frozen && this.#active.delete(PROFILE);
  }

  allowSite(host: string): boolean {
    const key = armorHostKey(host);
    if (this.frozen || key === "" || this.#allow.has(key)) return false;
    this.#allow.add(key);
    return true;
  }

  restoreSite(host: string): boolean {
    return !this.frozen && this.#allow.delete(armorHostKey(host));
  }

  /** Refused when another identity has the same id. */
  appendIdentity(identity: ArmorIdentity): boolean {
    if (this.frozen || this.identityById(identity.id)) return false;
    this.#identities = [...this.#identities, identity];
    return true;
  }

  removeIdentity(id: string): boolean {
    if (this.frozen || this.identityById(id)?.kind !== "fixed") return false;
    this.#identities = this.#identities.filter((identity) => identity.id !== id);
    for (const [purpose, active] of this.#active) if (active === id) this.#active.delete(purpose);
    return true;
  }

  /** Changes the noise. The traits stay, unless they don't fit together: then they are made anew, too. */
  reseedIdentity(id: string, seed: string): boolean {
    const old = this.identityById(id);
    if (this.frozen || old?.kind !== "fixed" || seed === "" || seed === old.seed) return false;
    const isOdd = consistencyFindings(old.values).length > 0;
    const reforged = old.copyWith(isOdd ? { seed, values: valuesFromSeed(seed) } : { seed });
    this.#identities = this.#identities.map((identity) => (identity === old ? reforged : identity));
    return true;
  }
}

/** The version of a document's format. Infinity when it can't be read: the document is then treated as a later one. */
function schemaOf({ schema = 1 }: { readonly schema?: unknown }): number {
  const isNumber = typeof schema === "number" || (typeof schema === "string" && schema.trim() !== "");
  const number = isNumber ? Number(schema) : Number.NaN;
  return Number.isInteger(number) ? number : Number.POSITIVE_INFINITY;
}

/** Null for what is no identity. `regenerate` makes missing values of a made-up device anew, from its seed. */
function identityFromJson(json: unknown, regenerate = false): ArmorIdentity | null {
  const entry = membersOf(json);
  const text = (key: string) => (typeof entry?.[key] === "string" ? (entry[key] as string) : "");
  const id = text("id");
  const kind = fpIdentityKinds.find((name) => name === entry?.kind) as FpIdentityKind | undefined;
  const seed = text("seed") || null;
  if (id === "" || !kind || (kind === "fixed" && seed === null)) return null;
  let values = storedValues(entry?.values);
  if (kind === "fixed" && !values) {
    if (!regenerate) return null;
    values = valuesFromSeed(seed!);
  }
  if (kind === "real") values = null;
  return new ArmorIdentity({ id, name: text("name") || id, kind, seed, values, binding: text("binding") });
}

function storedValues(json: unknown) {
  try {
    return parseIdentityValues(json);
  } catch (error) {
    if (error instanceof IdentityFormatError) return null;
    throw error;
  }
}
