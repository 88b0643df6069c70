/*
 * Checks which key a repeated booking sends and that bookings don't overlap. The first test goes
 * through a real MemberApi to a test cloud, where the points show whether something was booked
 * twice. The others pass in their own send functions and need no server.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TestCloud } from "../../cloud/test-cloud.node.ts";
import { openTestDevice } from "../account/test-device.node.ts";
import { ApiException, NO_REPLY } from "../backend/api-exception.ts";
import { MemberApi } from "./member-api.ts";
import { RewardBookings } from "./reward-bookings.ts";

test("a check-in whose answer got lost is made once, and its reward still named", async (t) => {
  const cloud = await TestCloud.start(t);
  const accounts = openTestDevice(t, cloud.place);
  await accounts.register("mira", "a long password");
  const api = new MemberApi(accounts.client);
  const bookings = new RewardBookings();
  // Attempts find the same key holder only by the same name, so each try must repeat this string
  // exactly.
  const checkIn = () => bookings.book("check-in 2027-1-14", (key) => api.checkin(key));
  // Only the answer is cut, so the check-in is booked although the call rejects. The retry sends
  // the kept key and gets the reward of 10 again, and the total stays 10 instead of becoming 20.
  cloud.fail("/api/v1/member/checkin", { cut: "answer" });
  await assert.rejects(checkIn());
  cloud.fail("/api/v1/member/checkin", null);
  assert.equal((await checkIn())?.reward.amount, 10);
  assert.equal((await api.summary()).points, 10);
  // It was settled: this is another one, and one too many.
  await assert.rejects(checkIn(), { errorCode: "already_checked_in" });
});

/**
 * `isSame` is false only for the 409, a definite refusal that drops the key. The other errors
 * leave open whether the server has booked.
 */
const failures: [what: string, error: unknown, isSame: boolean][] = [
  ["without a network", new ApiException(NO_REPLY, "network"), true],
  ["that nobody can explain", new TypeError("no"), true],
  ["that the server broke down over", new ApiException(500, "internal", { httpStatus: 500 }), true],
  ["that was refused", new ApiException(409, "no", { errorCode: "already_claimed", httpStatus: 409 }), false],
];
for (const [what, error, isSame] of failures) {
  test(`a claim ${what} is tried again with ${isSame ? "the same" : "a new"} key`, async () => {
    const bookings = new RewardBookings();
    const keys: string[] = [];
    const fail = (key: string) => {
      // Noted before the rejection, so the two entries are the keys of the two tries.
      keys.push(key);
      return Promise.reject(error);
    };
    await assert.rejects(bookings.book("task film", fail), error as Error);
    await assert.rejects(bookings.book("task film", fail), error as Error);
    assert.equal(keys[0] === keys[1], isSame);
  });
}

test("a second tap books nothing while the first is on its way", async () => {
  const bookings = new RewardBookings();
  const first = Promise.withResolvers<string>();
  const claimed = bookings.book("task film", () => first.promise);
  // The names differ on purpose: the busy flag holds for all rewards together. It is set before
  // `book` first awaits, so this call returns null without reaching `assert.fail`.
  assert.equal(await bookings.book("task drive", () => assert.fail()), null);
  first.resolve("10 points");
  assert.equal(await claimed, "10 points");
});
