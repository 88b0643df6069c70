import type { openStandIns } from "./stand-ins.ts";

/** What the script in a page is given for it. */
export interface Character {
  /** Whether pages may be told of another zone than the one that their process has by itself. */
  readonly hasZone: boolean;
  /** The page is about to go elsewhere. */
  readonly isLeaving: boolean;
}

/**
 * Goes on telling a page what it was told first. Runs in pages and workers before their own scripts.
 *
 * What Chromium itself answers for another device lasts as long as the engine is connected with the document. When a
 * page is left, that ends a moment earlier than its scripts do, and just then statistics look around.
 *
 * Answers what hears of changes: from then on the page is told what Chromium says at that moment.
 */
export function stayInCharacter(
  { getter, method, reader }: ReturnType<typeof openStandIns>,
  character: Character,
): (character: Character) => void {
  // biome-ignore lint/suspicious/noExplicitAny: pages and workers have different globals.
  const realm = globalThis as any;
  const { apply, construct, defineProperty, getPrototypeOf } = Reflect;
  const { navigator } = realm;

  interface Fact {
    told?: unknown;
    readonly now: () => unknown;
  }
  const facts: Fact[] = [];
  function keep(thing: object | undefined, name: string): Fact {
    const owner = thing && getPrototypeOf(thing)!;
    const read = reader(owner, name);
    const fact: Fact = { now: () => read(thing) };
    if (thing) facts.push(fact);
    getter(owner, name, (native, self, args) => {
      // Whoever asks something else for it hears so.
      apply(native, self, args);
      return fact.told;
    });
    return fact;
  }
  const userAgent = keep(navigator, "userAgent");
  const platform = keep(navigator, "platform");
  const language = keep(navigator, "language");
  for (const name of ["appVersion", "languages"]) keep(navigator, name);
  const hints = navigator.userAgentData;
  const isMobile = keep(hints, "mobile");
  const system = keep(hints, "platform");
  method(hints && getPrototypeOf(hints)!, "toJSON", (native, self, args) => {
    const told = apply(native, self, args) as Record<string, unknown>;
    told.mobile = isMobile.told;
    told.platform = system.told;
    return told;
  });

  let zone: string | null = null;
  function remember({ hasZone }: Character): void {
    for (let at = 0; at < facts.length; at++) facts[at]!.told = facts[at]!.now();
    zone = hasZone ? realm.Temporal.Now.timeZoneId() : null;
  }
  remember(character);

  /** Whether the connection has ended: what is told always differs in one of these from what Chromium says by itself. */
  const isAlone = () => userAgent.now() !== userAgent.told || platform.now() !== platform.told;

  let isLeaving = false;
  /** Pages ask for dates all the time, and would get slower. So nobody stands before those until the page is left. */
  function leave(): void {
    if (isLeaving) return;
    isLeaving = true;
    const { Temporal } = realm;
    const { getTime, toUTCString } = Date.prototype;
    const zoned = (date: unknown) =>
      Temporal.Instant.fromEpochMilliseconds(apply(getTime, date, [])).toZonedDateTimeISO(zone);
    /** It has for UTC what the clocks of the zone show. */
    const clockOf = (date: unknown) => new Date(apply(getTime, date, []) + zoned(date).offsetNanoseconds / 1e6);
    const answer = (name: string, tell: (date: unknown) => unknown) => {
      method(Date.prototype, name, (native, self, args) => {
        const isDate = isAlone() && !Number.isNaN(apply(getTime, self, []));
        return isDate ? tell(self) : apply(native, self, args);
      });
    };
    for (const field of ["Date", "Day", "FullYear", "Hours", "Minutes", "Month", "Seconds"] as const) {
      const get = Date.prototype[`getUTC${field}`];
      answer(`get${field}`, (date) => apply(get, clockOf(date), []));
    }
    answer("getTimezoneOffset", (date) => zoned(date).offsetNanoseconds / -6e10);
    const dayOf = (date: unknown) => {
      const [weekday, day, month, year] = apply(toUTCString, clockOf(date), []).replace(",", "").split(" ");
      return `${weekday} ${month} ${day} ${year}`;
    };
    const timeOf = (date: unknown) => {
      const [time] = /\S+(?= GMT)/.exec(apply(toUTCString, clockOf(date), []))!;
      const names = new Intl.DateTimeFormat(language.told as string, { timeZone: zone!, timeZoneName: "long" });
      const name = names.formatToParts(date as Date).find(({ type }) => type === "timeZoneName")!;
      return `${time} GMT${zoned(date).offset.replace(":", "")} (${name.value})`;
    };
    answer("toDateString", dayOf);
    answer("toTimeString", timeOf);
    answer("toString", (date) => `${dayOf(date)} ${timeOf(date)}`);

    /** What is written without naming a language or a zone. */
    const complete = ([locales, options]: unknown[]) =>
      isAlone() ? [locales ?? language.told, { timeZone: zone, ...(options as object) }] : [locales, options];
    for (const name of ["toLocaleString", "toLocaleDateString", "toLocaleTimeString"]) {
      for (const owner of [Date.prototype, Number.prototype]) {
        method(owner, name, (native, self, args) => apply(native, self, complete(args)));
      }
    }
    for (const name of ["DateTimeFormat", "NumberFormat"] as const) {
      const native = Intl[name];
      const completed = new Proxy(native, {
        apply: (_, self, args) => apply(native, self, complete(args)),
        construct: (_, args, target) => construct(native, complete(args), target),
      });
      defineProperty(Intl, name, { value: completed });
      defineProperty(native.prototype, "constructor", { value: completed });
    }
  }
  // Before any listener of the page.
  const hide = () => {
    if (!isAlone()) return;
    zone ??= realm.Temporal.Now.timeZoneId();
    leave();
  };
  realm.addEventListener("pagehide", hide, { capture: true });

  return (news) => {
    if (news.isLeaving) leave();
    else remember(news);
  };
}
