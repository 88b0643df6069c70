/*
 * Checks two promises of `AccountForm`: which errors an edit clears, and that work in progress
 * keeps further work from starting.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { AccountForm } from "./account-form.ts";

test("editing a field takes away its error and that of the form, and no other", () => {
  const form = new AccountForm({ name: "", password: "" });
  assert.equal(form.show({ name: null }), true);
  assert.equal(form.show({ name: "too short", password: "too short", form: "no network" }), false);
  form.fields.name.value = "mira";
  assert.deepEqual([form.errorOf("name"), form.errorOf("form"), form.errorOf("password")], [null, null, "too short"]);
});

test("a form is sent once, however often its button is pressed", async () => {
  const form = new AccountForm({ name: "" });
  const answer = Promise.withResolvers<void>();
  let sent = 0;
  const work = () => {
    sent++;
    return answer.promise;
  };
  const send = () => form.run(work, () => ({ form: "refused" }));
  // Both calls come before the answer settles. The first sets `busy` before it awaits anything, so
  // the second returns at once and `work` runs once. The rejection then passes through `explain`
  // and becomes the form's error.
  const all = [send(), send()];
  assert.equal(form.busy, true);
  answer.reject(new Error("no"));
  await Promise.all(all);
  assert.deepEqual([sent, form.busy, form.errorOf("form")], [1, false, "refused"]);
});
