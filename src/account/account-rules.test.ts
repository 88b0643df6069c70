/*
 * Checks the account rules by comparing given inputs with the results they must have. The table of
 * error texts becomes one test per row while the module loads. The replies about the account come
 * from a test backend that gives whatever answer was set last, so each answer has to be set before
 * the call that reads it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ApiException } from "../backend/api-exception.ts";
import { openTestBackend } from "../backend/test-backend.node.ts";
import { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { authErrorMessage, resendDelayFromError } from "./account-error-texts.ts";
import { drawableAddress } from "./account-picture.ts";
import { AccountProfileApi, canUnlink, isValidPasswordLength } from "./account-profile-api.ts";
import { LoginMethods } from "./login-methods.ts";
import { reauthJson, reauthProofFrom } from "./reauth-proof.ts";
import { classifySignInTarget, isValidEmailOrPhone, isValidUsername, maskTarget } from "./sign-in-targets.ts";

const english = new NimbrelPagesLocalizations("en");

/**
 * A number in the body counts only as a bigint: the text "1" leaves the attempts out. 61 seconds
 * round up to 2 minutes, and without a wait the text says 15. Plain objects inherit "toString", so
 * a lookup by error code must not find that name.
 */
const errorTexts: [error: ApiException, text: string][] = [
  [new ApiException(40005, "", { errorCode: "weak_password", retryable: true }), "8–128 characters"],
  [new ApiException(40101, "x", { retryable: true }), "Network error. Check your connection"],
  [new ApiException(40101, "", { body: { remainingAttempts: 1n } }), "Wrong username or password. 1 attempt left"],
  [new ApiException(40101, "", { body: { remainingAttempts: 0n } }), "Wrong username or password. 0 attempts left"],
  [new ApiException(40101, "", { body: { remainingAttempts: "1" } }), "Wrong username or password"],
  [new ApiException(42902, "", { body: { retryAfterSeconds: 61n } }), "Sign-in locked. Try again in 2 min"],
  [new ApiException(42902, ""), "Sign-in locked. Try again in 15 min"],
  [new ApiException(418, "teapot", { errorCode: "toString" }), "teapot"],
  [new ApiException(418, ""), "Network error. Check your connection"],
  [new ApiException(500, "bad json", { httpStatus: 500 }), "Network error. Check your connection"],
];
for (const [error, text] of errorTexts) {
  test(`${error} is told as "${text}"`, () => assert.equal(authErrorMessage(english, error), text));
}

test("the wait for the next code is as the server says", () => {
  const wait = (errorCode: string, retryAfterSeconds?: bigint) =>
    resendDelayFromError(new ApiException(429, "", { errorCode, body: { retryAfterSeconds } }));
  // A wait of 0 falls back to 60 s, and another error code gives null although its body has a
  // wait.
  assert.deepEqual(
    [wait("send_too_frequent", 45n), wait("send_too_frequent", 0n), wait("rate_limited", 9n)],
    [45, 60, null],
  );
});

test("what people sign in with", () => {
  // Three characters are too few and 25 too many, and neither a digit nor an underscore may come
  // first.
  assert.deepEqual(["abc", "1abc", "_abc", "a".repeat(25), "abcd", "a_1B"].filter(isValidUsername), ["abcd", "a_1B"]);
  const numbers = ["+1 (415) 555-0100", "14155550100", "+0415555010", "a@b", "a b@c", "@"];
  // Brackets, spaces and hyphens may stand in a number, but it needs its plus, and no 0 right
  // after it.
  assert.deepEqual(numbers.filter(isValidEmailOrPhone), ["+1 (415) 555-0100", "a@b"]);
  assert.deepEqual(["mira", "mi@ra", "+1415", "123"].map(classifySignInTarget), ["username", "email", "sms", "sms"]);
  const masked = ["mira@mail.example", "@mira", "+49 (170) 123-4567-9", "+4917012", "1234567"].map(maskTarget);
  // Separators go before the digits are counted: of 13 digits the first two and the last four
  // stay, with 7 stars between. Without a plus, or without a name before the @, the text stays as
  // it is.
  assert.deepEqual(masked, ["m***@mail.example", "@mira", "+49*******5679", "+49*7012", "1234567"]);
  assert.deepEqual(LoginMethods.fromJson({ methods: ["email", "x", 3n] })?.toJson(), {
    methods: ["email"],
    region_groups: [],
  });
});

test("passwords and codes as proofs", () => {
  // A fox is two UTF-16 units but one code point, so 128 of them have a `length` of 256 and still
  // fit.
  assert.deepEqual(["1234567", "🦊".repeat(128), "a".repeat(129)].map(isValidPasswordLength), [false, true, false]);
  assert.deepEqual(reauthJson(reauthProofFrom(null, " pass ")!), { password: " pass " });
  // A code loses the spaces around it, while a password keeps them, since they may belong to it.
  assert.deepEqual(reauthJson(reauthProofFrom("+4917012345", " 123456 ")!), { channel: "sms", code: "123456" });
  assert.equal(reauthProofFrom("a@b", "  "), null);
});

test("an account keeps its last way to sign in", () => {
  const profile = { email: "a@b", phone: "", username: "", hasPassword: true };
  // The password doesn't count as a way in: without a phone or a username, the email has to stay.
  assert.equal(canUnlink(profile, "email"), false);
  // There is no phone to unlink, whatever else the account has.
  assert.equal(canUnlink(profile, "phone"), false);
  assert.equal(canUnlink({ ...profile, username: "mira" }, "email"), true);
  assert.equal(canUnlink({ ...profile, phone: "+49" }, "phone"), true);
});

test("replies about the account are read strictly where a mistake would mislead", async (t) => {
  const backend = await openTestBackend(t, () => ({}));
  const api = new AccountProfileApi(backend.client);
  const answer = (body: unknown) => {
    backend.answer = () => ({ body });
  };
  answer({ id: "u", email: null, has_password: "true" });
  // Null and missing texts both become "", and only a real `true` counts as having a password.
  assert.deepEqual(await api.fetchSecurityProfile(), { email: "", phone: "", username: "", hasPassword: false });
  answer({ id: 3 });
  await assert.rejects(api.fetchSecurityProfile(), { code: -2, message: "unexpected user" });
  answer({ id: "u", email: 3 });
  await assert.rejects(api.fetchSecurityProfile(), TypeError);
  answer({ resend_after_seconds: 30.9 });
  const ticket = await api.requestAccountCode("bind", "mira@mail.example");
  // The missing expiry becomes 300 s, and 30.9 is cut to 30, not rounded.
  assert.deepEqual(ticket, { expiresInSeconds: 300, resendAfterSeconds: 30, target: "m***@mail.example" });
  const time = (hour: number) => `2026-03-01T0${hour}:00:00Z`;
  answer({
    items: [
      { id: "a", last_seen_at: time(8) },
      { id: "b" },
      { id: "c", current: true },
      { id: "d", last_seen_at: time(9) },
    ],
  });
  // "c" leads as the current device though it has no time; "b" has none either, counts as 0 and
  // comes last.
  assert.deepEqual(
    (await api.listDevices()).map(({ id }) => id),
    ["c", "d", "a", "b"],
  );
  await api.removeDevice("a/b c");
  // An unescaped slash in the id would split it into two path segments.
  assert.equal(backend.received.at(-1)?.line, "DELETE /api/v1/account/devices/a%2Fb%20c");
});

test("the avatar service's vector pictures are loaded as pixels, with the same query", () => {
  const service = "https://avatars.nimbrel.example/7";
  const others = [`${service}/svg/a`, "https://other.example/7/svg?seed=a"];
  // Only the end of the path changes: the query ends in "/svg" too and stays.
  assert.deepEqual([`${service}/svg?seed=a/svg`, ...others].map(drawableAddress), [
    `${service}/png?seed=a/svg`,
    ...others,
  ]);
});
