import { membersOf, readJson, stringifyJson } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";

/** An exchange of points that was sent, or was about to be. */
export interface RedeemAttempt {
  /** The id of the item. */
  readonly item: string;
  /** The version of the price that the person has agreed to. */
  readonly version: number;
  /** When it was last sent. */
  readonly at: number;
  /** Whether the outcome is settled and the person knows it. */
  readonly done: boolean;
}

/** The attempts of each account, by their idempotency keys. */
export type RedeemRecords = Map<string, Map<string, RedeemAttempt>>;

/**
 * The file of the exchanges whose outcome the person may not know yet.
 *
 * Both operations fail rather than guess: whoever takes an unreadable file for an empty one, or a lost write for a
 * successful one, may charge somebody twice. Only a file that is no JSON is put aside, since it would fail forever.
 */
export class ActivityRedeemRecords {
  readonly #path: string;
  readonly #files: Pick<Files, "readText" | "rename" | "writeAtomic">;

  constructor(path: string, files: Pick<Files, "readText" | "rename" | "writeAtomic">) {
    this.#path = path;
    this.#files = files;
  }

  async load(): Promise<RedeemRecords> {
    const file = await this.#files.readText(this.#path);
    if (file === null) return new Map();
    const text = readJson(file);
    if (typeof text === "string") return text === "" ? new Map() : parseRecords(text);
    await this.#files.rename(this.#path, `${this.#path}.damaged`);
    return new Map();
  }

  async save(records: RedeemRecords): Promise<void> {
    // The file holds one JSON text, which holds the JSON of the records.
    await this.#files.writeAtomic(this.#path, JSON.stringify(redeemRecordsJson(records)));
  }
}

function parseRecords(text: string): RedeemRecords {
  const users = Object.entries(expectMembers(JSON.parse(text)));
  const attemptsOf = (attempts: unknown) =>
    new Map(Object.entries(expectMembers(attempts)).map(([key, attempt]) => [key, parseAttempt(attempt)]));
  return new Map(users.map(([user, attempts]) => [user, attemptsOf(attempts)]));
}

function parseAttempt(json: unknown): RedeemAttempt {
  const { item, version, at, done } = expectMembers(json);
  if (typeof item !== "string" || !isInteger(version) || !isInteger(at)) throw new Error("a damaged redeem record");
  return { item, version, at, done: done === true };
}

function expectMembers(value: unknown): Readonly<Record<string, unknown>> {
  const members = membersOf(value);
  if (members === null) throw new Error("damaged redeem records");
  return members;
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}

function redeemRecordsJson(records: RedeemRecords): string {
  const users = [...records].filter(([, attempts]) => attempts.size > 0);
  const attemptsJson = (attempts: ReadonlyMap<string, RedeemAttempt>) =>
    new Map(
      [...attempts].map(([key, { item, version, at, done }]) => [key, { item, version, at, ...(done && { done }) }]),
    );
  return stringifyJson(new Map(users.map(([user, attempts]) => [user, attemptsJson(attempts)])));
}
