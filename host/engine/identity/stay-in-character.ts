import type { moveClocks, Place } from "./move-clocks.ts";
import type { openStandIns } from "./stand-ins.ts";

/** Where a device seems to be. */
export interface Region {
  /** Null for where it is. */
  readonly zone: string | null;
  readonly languages: readonly string[];
}

/** What the script in a page is given for it. */
export interface Character {
  /** The sites that see the real device instead. */
  readonly allowed: readonly string[];
  readonly region: Region;
  /** Where that one seems to be. */
  readonly realRegion: Region;
}

/**
 * Tells a page the same from its first script to its last. Runs in pages and workers before their own scripts.
 *
 * What Chromium itself answers for another device follows the engine's connection with the document. A new document may
 * begin a moment before that is told where it is; and when a page is left, it ends a moment before the page's scripts do:
 * just then statistics look around.
 *
 * Answers what hears of changes.
 */
export function stayInCharacter(
  stands: ReturnType<typeof openStandIns>,
  character: Character,
  isAmong: (sites: readonly string[]) => boolean,
  move: typeof moveClocks,
): (character: Character) => void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, getPrototypeOf } = Reflect;
  const { freeze } = Object;
  const { navigator } = realm;
  const { getter, method, reader } = stands;

  /** Has a getter answer as at first, or with `tell`; the returned function reads what Chromium says now. */
  function keep(thing: object | undefined, name: string, tell?: () => unknown): { first: unknown; now(): unknown } {
    const owner = thing && getPrototypeOf(thing)!;
    const read = reader(owner, name);
    const now = () => read(thing);
    const first = thing && now();
    getter(owner, name, (native, self, args) => {
      // Whoever asks something else for it hears so.
      const real = apply(native, self, args);
      return tell ? (tell() ?? real) : first;
    });
    return { first, now };
  }
  const userAgent = keep(navigator, "userAgent");
  const platform = keep(navigator, "platform");
  keep(navigator, "appVersion");
  const hints = navigator.userAgentData;
  const isMobile = keep(hints, "mobile");
  const system = keep(hints, "platform");
  method(hints && getPrototypeOf(hints)!, "toJSON", (native, self, args) => {
    const told = apply(native, self, args) as Record<string, unknown>;
    told.mobile = isMobile.first;
    told.platform = system.first;
    return told;
  });

  let region: Region;
  keep(navigator, "languages", () => (region.languages.length > 0 ? region.languages : null));
  keep(navigator, "language", () => region.languages[0]);

  /** The engine's connection has ended: Chromium by itself never says both. */
  const isAlone = () => userAgent.now() !== userAgent.first || platform.now() !== platform.first;
  /** Answers where clocks have to be moved to; null while they are right. */
  let place: (() => Place | null) | null = null;
  function openPlace(): () => Place | null {
    const { Instant, Now, ZonedDateTime } = realm.Temporal;
    const { toZonedDateTimeISO } = Instant.prototype;
    const { equals } = ZonedDateTime.prototype;
    const zoneNow: () => string = Now.timeZoneId.bind(Now);
    const start = Instant.fromEpochMilliseconds(0);
    const startIn = (zone: string) => apply(toZonedDateTimeISO, start, [zone]);
    let [here, there, isThere] = ["", "", false];
    return () => {
      const zone = zoneNow();
      const told = region.zone ?? zone;
      if (zone !== here || told !== there) {
        [here, there] = [zone, told];
        // Some have several names.
        isThere = apply(equals, startIn(zone), [startIn(told)]);
      }
      return isThere && !isAlone() ? null : { zone: told, language: region.languages[0] ?? "en-US" };
    };
  }
  let areMoved = false;
  function moveIfNeeded(isLeaving: boolean): void {
    if (areMoved || (region.zone === null && !isAlone())) return;
    place ??= openPlace();
    if (!isLeaving && !place()) return;
    areMoved = true;
    move(stands, place);
  }
  // Before any listener of the page.
  realm.addEventListener("pagehide", () => moveIfNeeded(false), { capture: true });
  const leave = () => moveIfNeeded(true);

  const { setTimeout, Worker } = realm;
  const terminate = Worker?.prototype.terminate;
  stands.maker(realm, "Worker", (worker) => {
    // One that begins when the connection has ended would see the real device, until its page has gone.
    let looks = 0;
    const look = () => {
      if (isAlone()) apply(terminate, worker, []);
      else if (++looks < 20) apply(setTimeout, realm, [look, 5]);
    };
    look();
  });

  function hear(news: Character): void {
    region = isAmong(news.allowed) ? news.realRegion : news.region;
    freeze(region.languages);
    moveIfNeeded(false);
    // Who has no such listener can be left without being asked, and that is quicker.
    if (region.zone !== null) realm.addEventListener("beforeunload", leave, { capture: true });
  }
  hear(character);
  return hear;
}
