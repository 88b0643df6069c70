import styles from "./date-lists.module.css";

export type DatePart = "year" | "month" | "day";

export interface DateList {
  readonly label: string;
  /** Null while none is chosen. */
  readonly value: number | null;
  readonly values: readonly number[];
  /** Whether a value can be chosen; without this function all can. */
  readonly isFree?: (value: number) => boolean;
}

/**
 * Chooses a date from a list for each of its parts, in the order in which `language` writes them. Unlike in a calendar,
 * a date long ago is chosen as quickly as one of this month.
 */
export function DateLists(props: {
  language: string;
  /** How months are named; in words, unless there is little room. */
  months?: "long" | "short";
  /** Null where a part isn't asked for. */
  lists: Readonly<Record<DatePart, DateList | null>>;
  onChosen: (part: DatePart, value: number) => void;
  /** The kind of date that the browser may fill in, such as "bday". */
  autoComplete?: string;
}) {
  const { language, months = "long", lists, onChosen, autoComplete } = props;
  const monthName = new Intl.DateTimeFormat(language, { month: months, timeZone: "UTC" });
  const order = new Intl.DateTimeFormat(language, { dateStyle: "long" }).formatToParts().map(({ type }) => type);
  return (
    <div className={styles.parts}>
      {(["year", "month", "day"] as const)
        .toSorted((one, other) => order.indexOf(one) - order.indexOf(other))
        .map((part) => {
          const list = lists[part];
          if (!list) return null;
          const { label, value, values, isFree } = list;
          return (
            <label key={part} className={styles.part}>
              <span>{label}</span>
              <select
                value={value ?? ""}
                autoComplete={autoComplete && `${autoComplete}-${part}`}
                onChange={(event) => onChosen(part, Number(event.target.value))}
              >
                {value === null && <option value="">–</option>}
                {values.map((option) => (
                  <option key={option} value={option} disabled={isFree && !isFree(option)}>
                    {part === "month" ? monthName.format(Date.UTC(2000, option - 1)) : option}
                  </option>
                ))}
              </select>
            </label>
          );
        })}
    </div>
  );
}

/** The numbers from `first` to `last`. */
export function numbersFrom(first: number, last: number): number[] {
  return Array.from({ length: Math.max(last - first + 1, 0) }, (_, i) => first + i);
}
