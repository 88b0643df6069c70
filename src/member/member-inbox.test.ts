/*
 * Checks how the inbox keeps its list and its selection in step with a server that fails part of
 * the way. A helper fills one page, records each action before answering it, and lets the test
 * decide the answer by the number of the call.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ApiException } from "../backend/api-exception.ts";
import type { MemberApi } from "./member-api.ts";
import { MemberInbox } from "./member-inbox.ts";
import { parseMemberMessage } from "./member-records.ts";

/** An inbox with so many messages on its first page, and what it asks of the server. */
async function openInbox(count: number, answer: (call: number) => Promise<number> = async () => 0) {
  const items = Array.from({ length: count }, (_, i) => parseMemberMessage({ id: i, title: `Message ${i}` }));
  const calls: Parameters<MemberApi["messageAction"]>[] = [];
  const inbox = new MemberInbox({
    messages: async () => ({ items, nextCursor: null }),
    // `push` returns the new length, so the first call gets number 1. Calls that fail are recorded
    // too.
    messageAction: (...call) => answer(calls.push(call)),
  });
  await inbox.messages.refresh();
  return { inbox, calls };
}

test("what couldn't be deleted of many messages stays, and stays chosen", async () => {
  const refusal = new ApiException(503, "busy", { httpStatus: 503 });
  let isBusy = true;
  const { inbox, calls } = await openInbox(450, async (call) => {
    if (isBusy && call === 2) throw refusal;
    return 0;
  });
  inbox.startSelecting(...inbox.messages.items.map(({ id }) => id));
  await assert.rejects(inbox.deleteSelected(), refusal);
  // The first run of 200 is gone and the second was refused, which ends the deleting: 450 - 200 =
  // 250 are left, in the list and in the selection.
  assert.deepEqual([calls.length, inbox.messages.items.length, inbox.selected?.size], [2, 250, 250]);
  isBusy = false;
  await inbox.deleteSelected();
  const sizes = calls.map(([, which]) => "ids" in which && which.ids.length);
  // The second 200 is the refused run. The next attempt starts with the same messages and splits
  // 250 into 200 and 50.
  assert.deepEqual(sizes, [200, 200, 200, 50]);
  assert.deepEqual([inbox.messages.items.length, inbox.selected], [0, null]);
});

test("a message is read at once, whatever the server says, and all of them only when it agrees", async () => {
  const { inbox, calls } = await openInbox(3, () => Promise.reject(new ApiException(-1, "network")));
  const unread = () => inbox.messages.items.filter(({ read }) => !read).length;
  await assert.rejects(inbox.markRead(inbox.messages.items[1]!));
  assert.equal(unread(), 2);
  // The list now holds a copy that is marked as read, so this returns before asking the server,
  // which would have rejected again.
  await inbox.markRead(inbox.messages.items[1]!);
  assert.equal(calls.length, 1);
  await assert.rejects(inbox.markAllRead());
  // Here the server is asked first, so its failure leaves the other two unread.
  assert.equal(unread(), 2);
});
