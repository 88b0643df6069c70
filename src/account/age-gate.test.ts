/*
 * Runs the age gate against a fake clock, a settings map and an in-memory member profile.
 * `openGate` builds a gate in the order that the app needs, stored state first and then the
 * account, and several tests open a second gate on the same map to act out a restart. Changes
 * reach the profile through a push that the gate doesn't wait for, so the tests call
 * `clock.advance(0)` before they look at the profile. The last test checks the reading of server
 * replies without a gate.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ApiException } from "../backend/api-exception.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { type AccountUser, placeholderUser } from "./account-user.ts";
import { type AgeAttestationReply, ageInYears, parseAgeAttestationReply, parseBirthday } from "./age-attestation.ts";
import { AgeGate, type AgeProfileApi, isAgeAttestationValid } from "./age-gate.ts";

const day = 24 * 60 * 60 * 1000;
const adult = "1990-07-04";

/** A member profile as the server keeps it. */
class Profile implements AgeProfileApi {
  state: AgeAttestationReply = { birthday: null, attestation: null };
  isOffline = false;
  refusesAge = false;
  readonly calls: string[] = [];
  readonly #clock: FakeClock;

  constructor(clock: FakeClock) {
    this.#clock = clock;
  }

  profile() {
    return this.#answer("profile", {});
  }

  /**
   * The day is part of the logged call, so a test can tell which birthday was sent and in which
   * order.
   */
  updateBirthday(birthday: string | null) {
    return this.#answer(`birthday ${birthday}`, { birthday });
  }

  /**
   * Needs a birthday in the profile already, which holds because the gate sends `updateBirthday`
   * before it attests. A refusal is thrown before `#answer`, so it neither changes the state nor
   * shows up in `calls`.
   */
  async attestAge(termsVersion: string) {
    if (this.refusesAge) throw new ApiException(409, "", { httpStatus: 409 });
    const attestation = { at: this.#clock.now(), termsVersion, birthday: this.state.birthday! };
    return this.#answer("attest", { attestation });
  }

  async withdrawAgeAttestation() {
    await this.#answer("withdraw", { attestation: null });
  }

  async #answer(call: string, change: Partial<AgeAttestationReply>) {
    // Lets other work run before the answer is made, as a network would. The offline switch is
    // read after this pause.
    await null;
    if (this.isOffline) throw new ApiException(-1, "timeout");
    // Only calls that got through are logged: offline ones have thrown above and left `state` as
    // it was.
    this.calls.push(call);
    this.state = { ...this.state, ...change };
    return this.state;
  }
}

/**
 * Passing the settings of an earlier gate acts out a restart. "locked" leaves the user null but
 * tells the gate not to conclude from it that somebody has signed out.
 */
async function openGate(settings = new Map<string, string>(), start: "signedIn" | "signedOut" | "locked" = "signedIn") {
  const clock = new FakeClock();
  const user = new ValueNotifier<AccountUser | null>(start === "signedIn" ? placeholderUser(7n) : null);
  const gate = new AgeGate(clock);
  await gate.load({
    getSetting: async (key) => settings.get(key) ?? null,
    setSetting: async (key, value) => void settings.set(key, value),
  });
  // Comes after `load`, which restores the account that the stored state belongs to.
  // `followAccount` compares the signed-in account with it and drops the state if they differ.
  gate.followAccount({ currentUser: user, isLocked: start === "locked" });
  return { gate, clock, user, settings, profile: new Profile(clock) };
}

test("days of birth and ages", () => {
  // The years differ by 18, but "02-28" sorts before "03-01", so one is taken off: 17. A day later
  // nothing is taken off.
  assert.equal(ageInYears("2008-03-01", Date.parse("2026-02-28T12:00")), 17);
  assert.equal(ageInYears("2008-03-01", Date.parse("2026-03-01T00:00")), 18);
  assert.equal(ageInYears("2008-02-29", Date.parse("2026-02-28T12:00")), 17);
  // The first and third roll over into the next month and don't come out as they went in, and
  // month 13 is no date at all. "1900-12-31" sorts before "1901", the next two fail the pattern,
  // and the last isn't a string.
  const wrong = ["2023-02-29", "1990-13-01", "1990-04-31", "1900-12-31", "1990-7-04", "+01990-07", 1990];
  assert.deepEqual(
    wrong.map(parseBirthday),
    wrong.map(() => null),
  );
  assert.equal(parseBirthday("2024-02-29"), "2024-02-29");
});

test("a confirmation lasts for 90 days, for adults only, and survives a restart", async () => {
  const { gate, clock, settings } = await openGate();
  await assert.rejects(gate.attest("2009-06-01"), { kind: "underage" });
  // A future day would also make a person younger than 18. It gives `badArgs` because the gate
  // checks for the future first.
  await assert.rejects(gate.attest("2027-01-03"), { kind: "badArgs" });
  await assert.rejects(gate.attest(adult, { termsVersion: "a b" }), { kind: "badArgs" });
  await gate.attest(adult);
  const restarted = (await openGate(settings)).gate;
  assert.deepEqual(restarted.attestation, gate.attestation);
  assert.equal(restarted.daysUntilReconfirm, 90);
  // The limit is inclusive: exactly 90 days after the confirmation it still holds, and one
  // millisecond later it doesn't.
  await clock.advance(90 * day);
  assert.equal(isAgeAttestationValid(gate), true);
  await clock.advance(1);
  assert.deepEqual(gate.toBridgeJson(), { birthday: adult, adult: { attested: false } });

  // A version that is well formed is stored even if it isn't the present one, but such a
  // confirmation doesn't count as valid.
  await gate.attest(adult, { termsVersion: "2" });
  assert.equal(isAgeAttestationValid(gate), false);
  await gate.attest(adult);
  await gate.setBirthday("2015-01-01");
  assert.deepEqual([gate.birthday, gate.attestation], ["2015-01-01", null]);
});

test("an account and its device agree on one state", async () => {
  const { gate, profile, clock } = await openGate();
  await gate.setBirthday(adult);
  // Setting the birthday sent nothing, since the gate had no profile to talk to yet. The
  // reconciliation delivers it because the profile has none.
  await gate.reconcileWithServer(profile);
  assert.equal(profile.state.birthday, adult);

  await gate.attest(adult);
  await clock.advance(0);
  // `splice(0)` also empties the log.
  assert.deepEqual(profile.calls.splice(0).slice(-2), [`birthday ${adult}`, "attest"]);
  const other = await openGate();
  await other.gate.reconcileWithServer(profile);
  assert.equal(isAgeAttestationValid(other.gate), true);

  await gate.withdraw();
  await clock.advance(0);
  // The other gate still holds a confirmation that the profile once had. It sends the new birthday
  // but not that confirmation, or it would undo the withdrawal made on the first gate.
  await other.gate.setBirthday("1990-07-03");
  await clock.advance(0);
  assert.deepEqual(profile.state, { birthday: "1990-07-03", attestation: null });
  profile.isOffline = true;
  await other.gate.setBirthday("1990-07-05");
  await clock.advance(0);
  profile.isOffline = false;
  // The gate knows its confirmation as kept by the profile. Finding none there now, it drops its
  // own instead of sending it again.
  await other.gate.reconcileWithServer(profile);
  assert.deepEqual([other.gate.attestation, profile.state.attestation], [null, null]);

  profile.refusesAge = true;
  await gate.attest(adult);
  // The 409 makes the gate read the profile once more and keep its birthday without a
  // confirmation. A lost network would have left the confirmation in place.
  await gate.reconcileWithServer(profile);
  assert.deepEqual([gate.birthday, gate.attestation], [adult, null]);
});

test("what was withdrawn without a network stays so, and only for the account that it was withdrawn from", async () => {
  const first = await openGate();
  const { gate, profile, settings, clock } = first;
  await gate.attest(adult);
  await gate.reconcileWithServer(profile);
  assert.notEqual(profile.state.attestation, null);
  profile.isOffline = true;
  await gate.withdraw();
  // Lets the push fail while the profile is still offline, so that the withdrawal stays noted for
  // account 7.
  await clock.advance(0);

  const restarted = await openGate(settings);
  const other = new Profile(clock);
  restarted.user.value = placeholderUser(8n);
  await restarted.gate.reconcileWithServer(other);
  assert.ok(!other.calls.includes("withdraw"));
  profile.isOffline = false;
  restarted.user.value = placeholderUser(7n);
  // The noted withdrawal is sent before the profile is read. Otherwise the confirmation still kept
  // there would be adopted again.
  await restarted.gate.reconcileWithServer(profile);
  assert.deepEqual([restarted.gate.attestation, profile.state.attestation], [null, null]);
  assert.equal(settings.get("adult_gate_withdrawn"), "");
});

test("what one account has told isn't told of the next", async () => {
  const { gate, profile, settings, clock } = await openGate();
  await gate.attest(adult);
  await gate.reconcileWithServer(profile);
  // A copy, because the signed-out gate below clears the state that it finds, and the locked one
  // needs it intact.
  const stored = new Map(settings);
  // Somebody has signed out, and the app was killed before the gate had heard of it.
  assert.equal((await openGate(stored, "signedOut")).gate.birthday, null);
  const restarted = await openGate(settings, "locked");
  assert.equal(isAgeAttestationValid(restarted.gate), true);
  // The state was told by account 7, so it is dropped rather than joined to account 8. Only what
  // was told without an account moves on to the next one.
  restarted.user.value = placeholderUser(8n);
  const child = new Profile(clock);
  await restarted.gate.reconcileWithServer(child);
  assert.deepEqual(child.state, { birthday: null, attestation: null });
});

test("a change during the reconciliation isn't undone by an older answer", async () => {
  const { gate, profile, clock } = await openGate();
  profile.state = { birthday: adult, attestation: { at: clock.now(), termsVersion: "1", birthday: adult } };
  await gate.attest(adult);
  // Not awaited, so that the withdrawal happens while this exchange is under way. Exchanges run
  // one at a time, so the withdrawal's own push follows it.
  const reconciled = gate.reconcileWithServer(profile);
  await gate.withdraw();
  await reconciled;
  await clock.advance(0);
  assert.deepEqual([gate.attestation, profile.state.attestation], [null, null]);
});

test("replies of the member profile", () => {
  const attested = { at: "2026-03-01T08:30:00.000Z", terms_version: "1" };
  const { birthday, attestation } = parseAgeAttestationReply({ age_attest: attested });
  assert.deepEqual([birthday, attestation?.birthday], [null, "1900-01-01"]);
  assert.equal(
    parseAgeAttestationReply({ birthday: adult, age_attest: { ...attested, at: "soon" } }).attestation,
    null,
  );
});
