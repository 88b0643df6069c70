import { randomInt } from "node:crypto";
import { CloudError } from "../cloud-error.ts";
import type { Identity } from "./addresses.ts";

export type CodePurpose = "login" | "reset" | "bind" | "reauth" | "delete";

interface SentCode {
  readonly code: string;
  /** Who has asked for it; null for somebody who isn't signed in. */
  readonly account: string | null;
  readonly sentAt: number;
  wrongTries: number;
}

export const CODE_LIFE_MS = 300_000;
export const RESEND_MS = 60_000;
const MAX_WRONG_TRIES = 5;
/** A household has a few. What comes on top would only fill the memory and the terminal. */
const MAX_CODES = 200;

/** The codes that prove that an address is somebody's own. They are gone with the process. */
export class VerificationCodes {
  readonly #now: () => number;
  readonly #codes = new Map<string, SentCode>();

  constructor(now: () => number) {
    this.#now = now;
  }

  /** A new code for one purpose and one address; the one before ends. */
  create(purpose: CodePurpose, address: Identity, account: string | null): string {
    const now = this.#now();
    const key = keyOf(purpose, address);
    for (const [other, { sentAt }] of this.#codes) if (isOver(sentAt, CODE_LIFE_MS, now)) this.#codes.delete(other);
    const last = this.#codes.get(key);
    const waitMs = last && !isOver(last.sentAt, RESEND_MS, now) ? last.sentAt + RESEND_MS - now : 0;
    if (waitMs > 0 || (!last && this.#codes.size >= MAX_CODES)) {
      throw new CloudError("send_too_frequent", { retryAfterSeconds: Math.ceil((waitMs || RESEND_MS) / 1000) });
    }
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    this.#codes.set(key, { code, account, sentAt: now, wrongTries: 0 });
    return code;
  }

  /** Refuses a wrong code. A right one is good until the answer is called: when everything else is right, too. */
  check(purpose: CodePurpose, address: Identity, account: string | null, code: string): () => void {
    const key = keyOf(purpose, address);
    const sent = this.#codes.get(key);
    if (!sent || sent.account !== account || isOver(sent.sentAt, CODE_LIFE_MS, this.#now())) {
      throw new CloudError("invalid_code");
    }
    if (sent.wrongTries < MAX_WRONG_TRIES && sent.code !== code) sent.wrongTries++;
    if (sent.wrongTries >= MAX_WRONG_TRIES) throw new CloudError("too_many_attempts");
    if (sent.code !== code) throw new CloudError("invalid_code");
    return () => this.#codes.delete(key);
  }
}

function keyOf(purpose: CodePurpose, { kind, value }: Identity): string {
  return `${purpose} ${kind} ${value}`;
}

/** A clock that was set back must not lock anybody out. */
function isOver(since: number, lifeMs: number, now: number): boolean {
  return now >= since + lifeMs || now < since;
}
