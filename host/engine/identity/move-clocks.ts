import type { openStandIns } from "./stand-ins.ts";

export interface Place {
  readonly zone: string;
  /** In which is written what names none. */
  readonly language: string;
}

/**
 * Has dates, and whatever is written without naming a zone or a language, speak of another place than this process is in:
 * while `place` names one.
 *
 * Runs in pages. It makes dates several times slower, so nobody calls it before there is a need.
 */
export function moveClocks({ method }: ReturnType<typeof openStandIns>, place: () => Place | null): void {
  // biome-ignore lint/suspicious/noExplicitAny: the page's own.
  const realm = globalThis as any;
  const { apply, construct, defineProperty } = Reflect;
  const { isNaN: isNoTime } = Number;
  const { trunc } = Math;
  const { Instant, Now } = realm.Temporal;
  const DateClass = realm.Date as DateConstructor;
  const { prototype: dates, UTC: timeOf, parse } = DateClass;
  const { getTime, setTime, getTimezoneOffset, toUTCString } = dates;

  /** What clocks show there, as a time by UTC. */
  const clockAt = (time: number, { zone }: Place): number =>
    isNoTime(time) ? time : time + Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(zone).offsetNanoseconds / 1e6;
  const timeAt = (clock: number, { zone }: Place): number => {
    if (isNoTime(clock)) return clock;
    const shown = Instant.fromEpochMilliseconds(clock).toZonedDateTimeISO("UTC").toPlainDateTime();
    return shown.toZonedDateTime(zone).epochMilliseconds;
  };
  const clockOf = (date: unknown, there: Place) => new DateClass(clockAt(apply(getTime, date, []), there));

  function answer(name: string, tell: (date: unknown, there: Place, args: unknown[]) => unknown): void {
    method(dates, name, (native, self, args) => {
      const there = place();
      return there ? tell(self, there, args) : apply(native, self, args);
    });
  }
  for (const field of ["Date", "Day", "FullYear", "Hours", "Minutes", "Month", "Seconds"] as const) {
    const get = dates[`getUTC${field}`];
    answer(`get${field}`, (date, there) => apply(get, clockOf(date, there), []));
    const set = field === "Day" ? null : (dates[`setUTC${field}`] as (...args: unknown[]) => number);
    if (!set) continue;
    answer(`set${field}`, (date, there, args) =>
      apply(setTime, date, [timeAt(apply(set, clockOf(date, there), args), there)]),
    );
  }
  answer("getTimezoneOffset", (date, there) => {
    const time = apply(getTime, date, []);
    return trunc((time - clockAt(time, there)) / 60_000);
  });

  const write = (date: unknown, there: Place): [day: string, time: string] | null => {
    const time = apply(getTime, date, []);
    if (isNoTime(time)) return null;
    // "Thu, 01 Jan 1970 08:00:00 GMT"
    const [weekday, day, month, year, clock] = apply(toUTCString, clockOf(date, there), []).replace(",", "").split(" ");
    const names = new Intl.DateTimeFormat(there.language, { timeZone: there.zone, timeZoneName: "long" });
    // Zones had no names then: dates tell that of a later year with the same days. They repeat themselves in 28 years.
    const named = time < 0 ? (time % 883612800000) + 2 * 883612800000 : time;
    const name = names.formatToParts(named).find(({ type }) => type === "timeZoneName")!.value;
    const offset = Instant.fromEpochMilliseconds(time)
      .toZonedDateTimeISO(there.zone)
      .offset.replace(":", "")
      .slice(0, 5);
    return [`${weekday} ${month} ${day} ${year}`, `${clock} GMT${offset} (${name})`];
  };
  answer("toDateString", (date, there) => write(date, there)?.[0] ?? "Invalid Date");
  answer("toTimeString", (date, there) => write(date, there)?.[1] ?? "Invalid Date");
  answer("toString", (date, there) => write(date, there)?.join(" ") ?? "Invalid Date");

  /** Its text may name a zone; only a day is by UTC. */
  const placed = /^\d+(-\d\d){0,2}$|\d:\d\d.*(z|gmt|utc?|[ecmp][sd]t|[+-]\d\d:?\d\d)\b/i;
  const read = (text: string, there: Place): number => {
    const time = parse(text);
    if (isNoTime(time) || placed.test(text)) return time;
    return timeAt(time - apply(getTimezoneOffset, new DateClass(time), []) * 60_000, there);
  };
  method(DateClass, "parse", (native, self, args) => {
    const there = place();
    return there ? read(`${args[0]}`, there) : apply(native, self, args);
  });

  /** Puts in the place of a class one that is given other arguments. */
  function replace(owner: object, name: string, complete: (args: unknown[], there: Place) => unknown[]): void {
    // biome-ignore lint/suspicious/noExplicitAny: any class.
    const native = (owner as any)[name];
    const argsFor = (args: unknown[]) => {
      const there = place();
      return there ? complete(args, there) : args;
    };
    const replaced = new Proxy(native, {
      // As a function, it writes what time it is.
      apply: (_, self, args) => (native === DateClass ? `${new DateClass()}` : apply(native, self, argsFor(args))),
      construct: (_, args, target) => construct(native, argsFor(args), target),
    });
    defineProperty(owner, name, { value: replaced });
    defineProperty(native.prototype, "constructor", { value: replaced });
  }
  replace(realm, "Date", (args, there) => {
    if (args.length > 1) return [timeAt(apply(timeOf, null, args as [number]), there)];
    return typeof args[0] === "string" ? [read(args[0], there)] : args;
  });

  const complete = ([locales, options]: unknown[], { zone, language }: Place) => [
    locales ?? language,
    { timeZone: zone, ...(options as object) },
  ];
  for (const name of ["DateTimeFormat", "NumberFormat"]) replace(realm.Intl, name, complete);
  for (const name of ["toLocaleString", "toLocaleDateString", "toLocaleTimeString"]) {
    for (const owner of [dates, Number.prototype]) {
      method(owner, name, (native, self, args) => {
        const there = place();
        return apply(native, self, there ? complete(args, there) : args);
      });
    }
  }
  method(Now, "timeZoneId", (native, self, args) => place()?.zone ?? apply(native, self, args));
  for (const name of ["plainDateISO", "plainDateTimeISO", "plainTimeISO", "zonedDateTimeISO"]) {
    method(Now, name, (native, self, [zone]) => apply(native, self, [zone ?? place()?.zone]));
  }
}
