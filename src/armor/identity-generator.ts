import { nearestRegion } from "../platform/engine/regions.ts";
import { ArmorIdentity, IdentityValues } from "./armor-identity.ts";
import { androidProfile } from "./platform-profiles.ts";

/** The person for whom a device is made up. */
export interface Person {
  /** The favourite first. */
  readonly languages: readonly string[];
  /** The width of the person's own device, held upright. */
  readonly width: number;
}

/** Makes up devices. A device follows from its seed: it is the same wherever and whenever it is made anew. */
export class IdentityGenerator {
  readonly #person: Person;

  constructor(person: Person) {
    this.#person = person;
  }

  /** 8 hexadecimal digits that nobody can guess. */
  newSeed(): string {
    return crypto.getRandomValues(new Uint8Array(4)).toHex().toUpperCase();
  }

  /**
   * The seed of a device that one can live with: sites write in a language that its person reads, by a clock that is
   * near to theirs, and its screen is large enough to hide the real one.
   */
  newSuitableSeed(): string {
    const { languages, width } = this.#person;
    const region = nearestRegion(languages[0] ?? "") ?? nearestRegion("en")!;
    const widest = Math.max(...androidProfile.pool.screens.map(({ w }) => w));
    for (;;) {
      const seed = this.newSeed();
      const { timezone, screen } = valuesFromSeed(seed);
      if (timezone === region.tz && screen.w >= Math.min(width, widest)) return seed;
    }
  }

  newFixedIdentity(name: string): ArmorIdentity {
    const seed = this.newSuitableSeed();
    const id = `fp-${this.newSeed().toLowerCase()}`;
    return new ArmorIdentity({ id, name, kind: "fixed", seed, values: valuesFromSeed(seed), binding: "" });
  }
}

export function valuesFromSeed(seed: string): IdentityValues {
  const { pool } = androidProfile;
  const random = new SeededRandom(seedHash(seed));
  const pick = <T>(values: readonly T[]) => values[random.nextInt(values.length)]!;
  // Never reorder these: another order would turn every identity that people have into another device.
  const gpu = pick(pool.gpus);
  const hardware = pick(pool.hw);
  const media = pick(pool.media);
  const region = pick(pool.regions);
  const osVersion = pick(pool.osVersions);
  const screen = pick(pool.screens);
  return new IdentityValues({
    uaPlatform: pool.uaPlatform,
    osVersion,
    screen,
    fontSet: pool.fontSet,
    fontCount: pool.fontCount,
    webglVendor: gpu.vendor,
    webglRenderer: gpu.renderer,
    cores: hardware.cores,
    memoryGb: hardware.memoryGb,
    mics: media.mics,
    cams: media.cams,
    timezone: region.tz,
    languages: region.languages,
  });
}

/** FNV-1a, but a character's high byte joins after the multiplication. */
export function seedHash(text: string): number {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at);
    hash = Math.imul(hash ^ (unit & 0xff), 16777619) ^ (unit >>> 8);
  }
  return hash >>> 0;
}

export class SeededRandom {
  #state: number;

  constructor(seed: number) {
    this.#state = seed || 0x9e3779b9;
    for (let step = 0; step < 8; step++) this.#step();
  }

  /** From 0 up to, but not including `max`. */
  nextInt(max: number): number {
    if (max <= 0) throw new RangeError(`Invalid value: max is ${max}`);
    return this.#step() % max;
  }

  #step(): number {
    let state = this.#state;
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    this.#state = state >>> 0;
    return this.#state;
  }
}
