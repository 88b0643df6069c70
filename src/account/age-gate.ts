import { ApiException } from "../backend/api-exception.ts";
import { formatIsoDate } from "../formats/dates.ts";
import { type JsonMembers, membersOf, readJson } from "../formats/json.ts";
import type { SettingsTable } from "../settings/settings-table.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type Clock, systemClock } from "../toolkit/clock.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { JobLimit } from "../toolkit/job-limit.ts";
import type { AccountSession } from "./account-session.ts";
import {
  type AgeAttestation,
  type AgeAttestationReply,
  ageInYears,
  attestationFromJson,
  attestationJson,
  parseBirthday,
} from "./age-attestation.ts";

/** The calls of the member profile that the gate needs. */
export interface AgeProfileApi {
  profile(): Promise<AgeAttestationReply>;
  updateBirthday(birthday: string | null): Promise<AgeAttestationReply>;
  attestAge(termsVersion: string): Promise<AgeAttestationReply>;
  withdrawAgeAttestation(): Promise<void>;
}

/** `badArgs`: a day that is still to come, or an impossible version. */
export class AdultAttestException extends Error {
  override readonly name = "AdultAttestException";
  readonly kind: "underage" | "badArgs";

  constructor(kind: AdultAttestException["kind"]) {
    super(`AdultAttestException(AdultAttestError.${kind})`);
    this.kind = kind;
  }
}

const TERMS_VERSION = "1";
const ADULT = 18;
const DAY_MS = 24 * 60 * 60 * 1000;
const VALID_MS = 90 * DAY_MS;

/**
 * Whether 18+ content may be shown: the date of birth and the confirmation, which must be renewed every 90 days.
 *
 * It works without an account. With one, `reconcileWithServer` brings both sides together, and every later change
 * is sent. A withdrawal that didn't get through is remembered with its account: otherwise the server would give
 * back what somebody has taken back.
 */
export class AgeGate extends ChangeNotifier {
  /** The gate of the whole app. */
  static readonly instance = new AgeGate(systemClock);

  readonly clock: Clock;
  #birthday: string | null = null;
  #attestation: AgeAttestation | null = null;
  /** Whether the account's profile has the confirmation. When it is gone there, another device has taken it back. */
  #isKept = false;
  #table: SettingsTable | null = null;
  /** Null until the gate has been reconciled with the signed-in account. */
  #api: AgeProfileApi | null = null;
  /** The account that this is true of; 0 while nobody is signed in. */
  #accountId = 0n;
  /** The accounts that still have to hear of a withdrawal. */
  #unsentWithdrawals: ReadonlySet<bigint> = new Set();
  readonly #exchanges = new JobLimit(1);

  constructor(clock: Clock) {
    super();
    this.clock = clock;
  }

  /** As "1990-07-04". */
  get birthday(): string | null {
    return this.#birthday;
  }

  get attestation(): AgeAttestation | null {
    return this.#attestation;
  }

  /** When the confirmation ends, in milliseconds since 1970. */
  get reconfirmAt(): number | null {
    return this.#attestation && this.#attestation.at + VALID_MS;
  }

  /** 0 when there is no valid confirmation. */
  get daysUntilReconfirm(): number {
    return isAgeAttestationValid(this) ? Math.trunc((this.reconfirmAt! - this.clock.now()) / DAY_MS) : 0;
  }

  /** What the app's own web pages may know. */
  toBridgeJson(): JsonMembers {
    const attestation = isAgeAttestationValid(this) ? this.#attestation : null;
    const adult = attestation && {
      attested: true,
      version: attestation.termsVersion,
      at: formatIsoDate(attestation.at, "utc"),
    };
    return { birthday: this.#birthday, adult: adult ?? { attested: false } };
  }

  /** Takes somebody's word that they were born on that day and have agreed to the terms. */
  async attest(birthday: string, { termsVersion = TERMS_VERSION } = {}): Promise<void> {
    const now = this.#refuseFuture(birthday);
    if (!/^[A-Za-z0-9._-]{1,64}$/.test(termsVersion)) throw new AdultAttestException("badArgs");
    if (ageInYears(birthday, now) < ADULT) throw new AdultAttestException("underage");
    await this.#change(birthday, { at: now, termsVersion, birthday });
  }

  /** Ends the confirmation when it makes the person younger than 18. */
  async setBirthday(birthday: string): Promise<void> {
    const now = this.#refuseFuture(birthday);
    await this.#change(birthday, ageInYears(birthday, now) < ADULT ? null : this.#attestation);
  }

  async withdraw(): Promise<void> {
    if (this.#attestation) await this.#change(this.#birthday, null);
  }

  async load(table: SettingsTable): Promise<void> {
    this.#table = table;
    const stored = membersOf(readJson(await table.getSetting("adult_gate")));
    this.#birthday = parseBirthday(stored?.birthday);
    this.#attestation = attestationFromJson(stored?.attest);
    this.#isKept = stored?.kept === true;
    if (typeof stored?.account === "string" && /^\d+$/.test(stored.account)) this.#accountId = BigInt(stored.account);
    const unsent = (await table.getSetting("adult_gate_withdrawn")) ?? "";
    this.#unsentWithdrawals = new Set(unsent.match(/\d+/g)?.map(BigInt));
    this.notify();
  }

  /** Follows who is signed in. After a change, nothing is sent until the new account has been reconciled. */
  followAccount({ currentUser, isLocked }: Pick<AccountSession, "currentUser" | "isLocked">): () => void {
    const update = () => {
      const id = currentUser.value?.id ?? 0n;
      if (id === this.#accountId) return;
      // What was told without an account joins the next one. What an account has told isn't true of any other.
      const [birthday, attestation] = this.#accountId === 0n ? [this.#birthday, this.#attestation] : [null, null];
      this.#accountId = id;
      this.#api = null;
      logFailure(this.#save(birthday, attestation), "age gate: ");
    };
    if (!isLocked) update();
    return currentUser.subscribe(update);
  }

  /** Agrees with the signed-in account's profile on one state. The server's confirmation counts, if it has one. */
  async reconcileWithServer(api: AgeProfileApi): Promise<void> {
    this.#api = api;
    await this.#exchange(api, async () => {
      const before = this.version;
      /** Whatever is changed meanwhile is sent next: an older answer must not undo it. */
      const adopt = async (birthday: string | null, attestation: AgeAttestation | null) => {
        if (this.#api === api && this.version === before) await this.#save(birthday, attestation, attestation !== null);
      };
      if (this.#unsentWithdrawals.has(this.#accountId)) await this.#withdrawOn(api);
      const server = await api.profile();
      if (this.#api !== api || this.version !== before) return;
      const birthday = this.#birthday;
      if (server.attestation) await adopt(server.birthday, server.attestation);
      else if (this.#isKept) await adopt(server.birthday ?? birthday, null);
      else if (birthday !== null && isAgeAttestationValid(this)) {
        try {
          await api.updateBirthday(birthday);
          const reply = await api.attestAge(this.#attestation!.termsVersion);
          await adopt(reply.birthday, reply.attestation);
        } catch (error) {
          if (!(error instanceof ApiException) || error.httpStatus !== 409) throw error;
          await adopt((await api.profile()).birthday, null);
        }
      } else if (birthday !== null && server.birthday === null) await api.updateBirthday(birthday);
      else await adopt(server.birthday ?? birthday, null);
    });
  }

  /** Sends the present state. Does nothing before the gate was reconciled with the account. */
  async pushToServer(): Promise<void> {
    const api = this.#api;
    if (!api) return;
    await this.#exchange(api, async () => {
      await api.updateBirthday(this.#birthday);
      if (this.#api !== api) return;
      if (this.#attestation === null) await this.#withdrawOn(api);
      // Another device may have taken back what the profile once had: only a new confirmation is sent.
      else if (!this.#isKept && isAgeAttestationValid(this)) {
        const { version } = this;
        await api.attestAge(this.#attestation.termsVersion);
        if (this.#api === api && this.version === version) await this.#save(this.#birthday, this.#attestation, true);
      }
    });
  }

  #refuseFuture(birthday: string): number {
    const now = this.clock.now();
    const isDay = parseBirthday(birthday) !== null;
    if (!isDay || birthday > formatIsoDate(now, "date")) throw new AdultAttestException("badArgs");
    return now;
  }

  async #change(birthday: string | null, attestation: AgeAttestation | null): Promise<void> {
    // The withdrawal is noted before the state changes: the app may end at any moment.
    if (attestation !== null) await this.#noteWithdrawal(false);
    else if (this.#attestation !== null) await this.#noteWithdrawal(true);
    await this.#save(birthday, attestation, this.#isKept && attestation === this.#attestation);
    // A failure is made up for by the next change, or when the account is opened again.
    this.pushToServer().catch(() => {});
  }

  async #save(birthday: string | null, attestation: AgeAttestation | null, isKept = false): Promise<void> {
    this.#birthday = birthday;
    this.#attestation = attestation;
    this.#isKept = isKept;
    this.notify();
    const attest = attestation && attestationJson(attestation);
    const value = { birthday, attest, account: String(this.#accountId), kept: isKept };
    await this.#table?.setSetting("adult_gate", JSON.stringify(value));
  }

  /** Remembers whether the server still has to hear of a withdrawal by the signed-in account. */
  async #noteWithdrawal(isUnsent: boolean): Promise<void> {
    const id = this.#accountId;
    if (id === 0n || isUnsent === this.#unsentWithdrawals.has(id)) return;
    const others = [...this.#unsentWithdrawals].filter((other) => other !== id);
    this.#unsentWithdrawals = new Set(isUnsent ? [...others, id] : others);
    await this.#table?.setSetting("adult_gate_withdrawn", [...this.#unsentWithdrawals].join());
  }

  async #withdrawOn(api: AgeProfileApi): Promise<void> {
    await api.withdrawAgeAttestation();
    if (this.#api === api && this.#attestation === null) await this.#noteWithdrawal(false);
  }

  /**
   * Runs one exchange with the server at a time, or the server would keep whichever request arrives last. Refusals
   * and a lost network end an exchange quietly.
   */
  #exchange(api: AgeProfileApi, work: () => Promise<void>): Promise<void> {
    return this.#exchanges.run(async () => {
      if (this.#api !== api) return;
      try {
        await work();
      } catch (error) {
        if (!(error instanceof ApiException)) throw error;
      }
    });
  }
}

export function isAgeAttestationValid({ birthday, attestation, clock }: AgeGate): boolean {
  if (birthday === null || attestation === null) return false;
  const now = clock.now();
  const isRecent = now - attestation.at <= VALID_MS;
  return isRecent && attestation.termsVersion === TERMS_VERSION && ageInYears(birthday, now) >= ADULT;
}

/** Loads the app's gate from the settings. */
export function loadAgeGate(table: SettingsTable): Promise<void> {
  return AgeGate.instance.load(table);
}
