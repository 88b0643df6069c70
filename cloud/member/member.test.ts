/*
 * Plays members' lives against a running test cloud and checks the answers that the member API
 * gives. Each test opens a cloud of its own with `openCloud`, registers members with `join`, and
 * speaks for them through `ask`, which turns a refusal into its code so that both outcomes can be
 * compared directly. Days pass only through `setDay`, which moves the clock for everybody in that
 * cloud, so the order of the calls within a test matters. Where points are concerned, `balance`
 * also compares the total with the booked entries.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { TestCloud } from "../test-cloud.node.ts";

// biome-ignore lint/suspicious/noExplicitAny: a test looks for what it expects.
type Json = any;

const DAY_MS = 24 * 60 * 60_000;

interface Options {
  /**
   * The idempotency key. Giving the same one twice stands for a request that is sent again;
   * leaving it out makes a new booking.
   */
  readonly key?: string;
  readonly body?: unknown;
  readonly language?: string;
}

/**
 * A cloud on Sunday, 10 March 2030, and members of it: `ask("GET member/hub")` gives the answer's JSON, or the code of
 * its refusal. Each call that books something has a key of its own unless one is given.
 */
async function openCloud(t: TestContext, limits: Readonly<Record<string, number>> = {}) {
  const cloud = await TestCloud.start(t, limits);
  const setDay = (month: number, day: number) => {
    // The offset is taken from the real clock, so time goes on running from there. Noon, in the
    // time zone of the process, leaves twelve hours to either midnight, and a test doesn't slip
    // into another day. Months count from 1 here and from 0 in `Date`.
    cloud.clockOffsetMs = new Date(2030, month - 1, day, 12).getTime() - Date.now();
  };
  setDay(3, 10);
  let keys = 0;
  const join = async (username: string, deviceName = username) => {
    // The same device name gives the same id, which lets a second account register on a device
    // that was used before. "mira" becomes 6d697261 and 24 zeros; a name of more than 16 bytes
    // would be longer than the 32 characters.
    const device = { id: Buffer.from(deviceName).toString("hex").padEnd(32, "0"), name: "", platform: "android" };
    const body = { username, password: "correct horse", device };
    const { json } = await cloud.call("POST", "/api/v1/account/register", { body });
    let { access_token: token, refresh_token: refreshToken } = json;
    const ask = async (line: string, options: Options = {}): Promise<Json> => {
      const [method, where] = line.split(" ") as [string, string];
      // The counter only moves when no key is given. It belongs to the cloud, not to the member,
      // so two members don't get the same number either.
      const { key = `key-number-${keys++}`, body, language = "en" } = options;
      const headers = { "idempotency-key": key, "accept-language": language };
      const answer = await cloud.call(method, `/api/v1/${where}`, { token, body, headers });
      // Refusals come out as a string and successes as JSON. An answer without content stays null,
      // which is what several tests compare with.
      if (answer.status !== 401) return answer.json?.error?.code ?? answer.json;
      // A 401 is answered by one refresh, since the tests move the clock by weeks while a member
      // keeps the tokens from registering. If the refresh is refused as well, its code is the
      // result.
      const refresh = { body: { refresh_token: refreshToken } };
      const { json } = await cloud.call("POST", "/api/v1/account/token/refresh", refresh);
      if (!json.access_token) return json.error.code;
      ({ access_token: token, refresh_token: refreshToken } = json);
      // The key is handed on, because the second try is still the same request. Without it the
      // default would count up and the retry would pass for a new booking.
      return ask(line, { ...options, key });
    };
    const balance = async () => {
      const { points } = await ask("GET member/summary");
      // Only the first page is read, so the sum is right as long as all of a member's entries fit
      // on it. Without entries both numbers have to be 0.
      const { items } = await ask("GET benefit/points/entries");
      const sum = items.reduce((total: number, entry: Json) => total + entry.delta_minor, 0);
      assert.deepEqual([sum, items[0]?.balance_after_minor ?? 0], [points, points], "the balance is what was booked");
      return points;
    };
    return { ask, balance };
  };
  // Gives the two arguments of `ask`, to be spread into the call. The price is the one that the
  // member has seen, and a test can give a wrong one on purpose.
  const exchange = (item: string, price: number, key?: string) =>
    [`POST member/welfare/${item}/exchange`, { body: { price_version: price }, ...(key && { key }) }] as const;
  return { cloud, setDay, join, exchange };
}

test("a month of check-ins: days, streak, milestone, and what was missed made up for points", async (t) => {
  const { setDay, join } = await openCloud(t);
  const { ask, balance } = await join("mira");
  // 9 March could be made up, but nothing has been earned yet.
  assert.equal(await ask("POST member/checkin/makeup/9"), "insufficient_points");
  for (const day of [10, 11, 12, 14]) {
    setDay(3, day);
    assert.deepEqual(await ask("POST member/checkin"), {
      reward: { kind: "points", amount: 10, label: "10 points" },
      growth: 1,
    });
  }
  assert.equal(await ask("POST member/checkin"), "already_checked_in");
  // Today and tomorrow aren't missed days, and the rest aren't days of March at all. Today is
  // refused like this although it is signed.
  for (const day of ["14", "15", "0", "99", "x"]) {
    assert.equal(await ask(`POST member/checkin/makeup/${day}`), "bad_request");
  }
  assert.equal(await ask("POST member/checkin/makeup/12"), "already_checked_in");
  // The gap on the 13th leaves only the 14th in the streak.
  assert.equal((await ask("GET member/hub")).sign.streak, 1);
  await ask("POST member/checkin/makeup/13");
  await ask("POST member/checkin/makeup/9");
  // The seventh signed day of the month, after 10, 11, 12, 14, 13 and 9. The milestone counts days
  // of the month, whether or not they are in a row.
  const seventh = await ask("POST member/checkin/makeup/1");
  // Seven days bring 10 each, three of them cost 20 each, and the milestone adds 30, which leaves
  // 40. So the next refusal is about the attempts, not the price of 20.
  assert.deepEqual([seventh.milestone.amount, await balance()], [30, 70 - 60 + 30]);
  assert.equal(await ask("POST member/checkin/makeup/2"), "no_attempts");

  setDay(3, 15);
  const { sign, ...summary } = await ask("GET member/hub");
  const { dayPoints, milestones, ...calendar } = sign;
  // Nobody has checked in on the 15th yet, and the streak still stands: it runs from the 9th to
  // the 14th, without the 1st. The month begins on a Friday, which is 4 when Monday is 0.
  assert.deepEqual(calendar, {
    year: 2030,
    month: 3,
    today: 15,
    daysInMonth: 31,
    firstWeekday: 4,
    signed: [1, 9, 10, 11, 12, 13, 14],
    makeupLeft: 0,
    makeupCost: 20,
    streak: 6,
  });
  assert.equal(Object.keys(dayPoints).length, 31);
  assert.deepEqual(
    milestones.map((milestone: Json) => [milestone.days, milestone.fullMonth, milestone.reached]),
    [
      [7, false, true],
      [15, false, false],
      [31, true, false],
    ],
  );
  // Growth is one for each signed day, made up or not. Level 1 begins at 10 * 1 * 2 = 20.
  assert.deepEqual([summary.growth, summary.level, summary.next_level_threshold], [7, 0, 20]);
  setDay(4, 1);
  const next = (await ask("GET member/hub")).sign;
  assert.deepEqual([next.signed, next.makeupLeft, next.streak], [[], 3, 0]);

  // Neither a journey to the west nor a clock that was weeks ahead for a moment ends the streak.
  setDay(5, 20);
  // This check-in lies in the future once the clock is set back. On 13 March even the last day of
  // the streak, the 14th, is still to come; on the 15th it was yesterday.
  await ask("POST member/checkin");
  for (const day of [13, 15]) {
    setDay(3, day);
    assert.equal((await ask("GET member/hub")).sign.streak, 6);
  }
});

test("however often and at once it is asked, points are spent once", async (t) => {
  const { cloud, join, exchange } = await openCloud(t, { dayPoints: 160 });
  const { ask, balance } = await join("mira");
  await ask("POST member/checkin", { key: "first-key" });
  // The key belongs to the check-in. That is found out before the price, for which the 160 points
  // wouldn't do either.
  assert.equal(await ask(...exchange("drive-10", 300, "first-key")), "idempotency_mismatch");
  assert.equal(await ask(...exchange("vip-month", 800, "second-key")), "insufficient_points");
  assert.equal(await ask(...exchange("no-ads-week", 149, "second-key")), "price_changed");
  assert.equal(await ask(...exchange("drive-99", 300, "second-key")), "not_found");
  // None of the three refusals has left a trace under the key, so asking for its exchange finds
  // nothing.
  assert.deepEqual(await ask("GET member/welfare/no-ads-week/exchange", { key: "second-key" }), { status: "none" });

  // Refused before, the key is as good as new. There are points for one only.
  const rivals = ["second-key", "third-key", "fourth-key", "second-key", "second-key"];
  // All five are sent without waiting for one another. 160 points pay for one exchange at 150, and
  // which key gets it is left open.
  const answers = await Promise.all(rivals.map((key) => ask(...exchange("no-ads-week", 150, key))));
  const won = answers.filter((answer) => typeof answer === "object");
  const winner = rivals[answers.indexOf(won[0])]!;
  // An answer is a success exactly when its key is the winner's. If "second-key" wins, its three
  // requests all succeed, and the next check wants one claim id among them.
  assert.ok(answers.every((answer, index) => (rivals[index] === winner) === (typeof answer === "object")));
  assert.equal(new Set(won.map(({ id }) => id)).size, 1);
  assert.equal(await balance(), 10);

  // After a restart the answers can't come from memory: keys, claims and points have to be in the
  // database.
  await cloud.stop();
  await cloud.startAgain();
  // The 10 points left wouldn't pay for this, so the claim must be the old one, given again. The
  // check-in below is repeated in the same way instead of being refused as a second one.
  assert.deepEqual(await ask(...exchange("no-ads-week", 150, winner)), won[0]);
  const status = await ask("GET member/welfare/no-ads-week/exchange", { key: winner });
  assert.deepEqual(status, { status: "done", claim: won[0] });
  assert.deepEqual((await ask("GET member/welfare/claims")).items, [won[0]]);
  assert.equal(typeof (await ask("POST member/checkin", { key: "first-key" })).reward, "object");
  assert.equal(await ask("POST member/checkin", { key: "short" }), "bad_request");
  assert.equal(await balance(), 10);
});

test("what was exchanged works at once, adds up, and ends; the drive has the same room", async (t) => {
  const { cloud, setDay, join, exchange } = await openCloud(t, {
    dayPoints: 5000,
    storageBytes: 10,
    vipStorageBytes: 5,
    vipADay: 1,
    listItems: 2,
  });
  const { ask } = await join("mira");
  const otto = await join("otto");
  // Reads what a member has from two sides, entitlements and drive, and insists that they agree
  // about the room.
  const rights = async () => {
    const { tier, tier_expires_at: end = null, effective } = await ask("GET benefit/entitlements");
    const { limit_bytes: room } = await ask("GET drive/quota");
    const find = (key: string) => effective.find((entry: Json) => entry.entitlement_key === key);
    assert.equal(find("drive.storage_bytes").value, room);
    // Counts from the clock of the cloud, not the real one. Rounding swallows the moments that the
    // test itself takes.
    const daysTo = (time: string) => Math.round((Date.parse(time) - Date.now() - cloud.clockOffsetMs) / DAY_MS);
    return { tier, vip: end && daysTo(end), noAds: find("no_ads") ? daysTo(find("no_ads").expires_at) : 0, room };
  };
  await ask("POST member/checkin");
  await otto.ask("POST member/checkin");
  assert.deepEqual(await rights(), { tier: "free", vip: null, noAds: 0, room: 10 });
  await ask(...exchange("no-ads-week", 150));
  assert.equal((await rights()).noAds, 7);
  await ask(...exchange("vip-month", 800));
  await ask(...exchange("no-ads-week", 150));
  // Days add up across items: 7 from the first week, 30 that come with VIP, and 7 more make 44.
  // The room is 10 + 5 while VIP lasts.
  assert.deepEqual(await rights(), { tier: "vip", vip: 30, noAds: 44, room: 15 });
  // Mira has had her one VIP for the month, and it was also the only one of the day. Her own limit
  // is named first; Otto, who has none yet, hears that it is sold out.
  assert.equal(await ask(...exchange("vip-month", 800)), "limit_reached");
  assert.equal(await otto.ask(...exchange("vip-month", 800)), "sold_out");
  assert.equal((await otto.ask("GET drive/quota")).limit_bytes, 10);
  // What is left counts for each member: Otto's refused exchange hasn't used up his VIP for this
  // month.
  const { items } = await otto.ask("GET member/welfare");
  assert.deepEqual(
    items.map((item: Json) => [item.id, item.sold_out, item.monthly_left]),
    [
      ["no-ads-week", false, 4],
      ["drive-10", false, 1],
      ["vip-month", true, 1],
    ],
  );
  // 12 bytes fit only into the room that VIP gives.
  await ask("POST drive/uploads", { body: { name: "a", size: 12 } });

  setDay(4, 10);
  // 31 days later the 30 of VIP are over, 44 - 31 = 13 days without ads remain, and the room is
  // back to 10.
  assert.deepEqual(await rights(), { tier: "free", vip: null, noAds: 13, room: 10 });
  assert.equal(await ask("POST drive/uploads", { body: { name: "b", size: 11 } }), "quota_exceeded");
  await ask(...exchange("drive-10", 300));
  assert.equal((await rights()).room, 10 + 10 * 1024 ** 3);

  const first = await ask("GET member/welfare/claims");
  // With two items to a page, the four claims take two pages, and the second says that there is no
  // more.
  const second = await ask(`GET member/welfare/claims?cursor=${first.next_cursor}`);
  assert.deepEqual(
    [...first.items, ...second.items].map((claim: Json) => claim.item_id),
    ["drive-10", "no-ads-week", "vip-month", "no-ads-week"],
  );
  assert.equal(second.next_cursor, null);
  // The exchange was asked for in English and is read in Chinese, so the text can't have been
  // stored with it.
  const { items: news } = await ask("GET member/messages", { language: "zh-CN" });
  assert.deepEqual([news[0].title, news[0].body], ["已到账: 10 GB 网盘空间", "长期有效。"]);
});

test("tasks count what happened once, and give once; daily ones begin anew", async (t) => {
  const { setDay, join } = await openCloud(t);
  const { ask, balance } = await join("mira");
  const report = (event: string, id: string) => ask("POST member/events", { body: { event, id } });
  // Looks through all three lists. Progress is null for tasks that don't show any.
  const stateOf = async (id: string) => {
    const { tasks } = await ask("GET member/hub");
    const task = [...tasks.new, ...tasks.daily, ...tasks.grow].find((task) => task.id === id);
    return [task.state, task.progress?.now ?? null];
  };
  // "search-2" is reported twice and counts once, so the third report still leaves two.
  for (const id of ["search-1", "search-2", "search-2"]) assert.equal(await report("search_submitted", id), null);
  assert.deepEqual(await stateOf("search"), ["todo", 2]);
  assert.equal(await ask("POST member/tasks/search/claim", { key: "search-key" }), "task_not_done");
  await report("search_submitted", "search-3");
  assert.deepEqual(await stateOf("search"), ["claimable", 3]);
  // The refused claim has left the key free, so it can be used again once the task is done.
  assert.equal((await ask("POST member/tasks/search/claim", { key: "search-key" })).reward.amount, 10);
  assert.equal(await ask("POST member/tasks/search/claim"), "already_claimed");
  assert.deepEqual([await report("new_event", "whatever"), await report("drive_opened", "a b")], [null, "bad_request"]);
  await report("drive_opened", "drive-01");
  assert.equal(await ask("POST member/tasks/nothing/claim"), "not_found");

  setDay(3, 11);
  // The id was already counted yesterday and doesn't count again today. Opening the drive isn't a
  // daily task and can still be claimed.
  await report("search_submitted", "search-3");
  assert.deepEqual(
    [await stateOf("search"), await stateOf("open-drive")],
    [
      ["todo", 0],
      ["claimable", null],
    ],
  );
  // Today's search isn't done, so this is yesterday's answer given again. The balance of 20 shows
  // that only the two real claims were booked.
  assert.equal((await ask("POST member/tasks/search/claim", { key: "search-key" })).reward.amount, 10);
  assert.equal((await ask("POST member/tasks/open-drive/claim")).growth, 2);
  assert.equal(await balance(), 20);

  // Seven check-ins, from the 12th to the 18th. By the 25th the streak itself is broken.
  for (let day = 12; day < 19; day++) {
    setDay(3, day);
    await ask("POST member/checkin");
  }
  // It was done, whatever comes after it.
  setDay(3, 25);
  assert.deepEqual(await stateOf("week"), ["claimable", 7]);
  assert.equal((await ask("POST member/tasks/week/claim")).growth, 5);
});

test("an invited friend brings points to both, once for each account and device", async (t) => {
  const { join } = await openCloud(t, { rewardedFriends: 1 });
  const mira = await join("mira");
  const otto = await join("otto");
  const { code } = await mira.ask("GET member/invite");
  // Codes leave out 0, 1, I, L and O, which are easily confused.
  assert.match(code, /^[2-9A-HJKMNP-Z]{8}$/);
  // Everybody sends the same device id here, and still both Otto and Nina are accepted: what
  // counts is the device with which they registered.
  const bind = (who: typeof mira, text: string) =>
    who.ask("POST member/invite/bind", { body: { code: text, device_id: "f".repeat(32) } });
  assert.deepEqual([await bind(mira, code), await bind(otto, "WRONG234")], ["not_eligible", "invalid_code"]);
  // Spaces and small letters don't matter.
  assert.equal(await bind(otto, ` ${code.slice(0, 4).toLowerCase()} ${code.slice(4)}`), null);
  assert.equal(await bind(otto, code), null, "the first answer may have got lost");
  // Two members can't invite each other.
  assert.equal(await bind(mira, (await otto.ask("GET member/invite")).code), "not_eligible");

  await otto.ask("POST member/checkin");
  // Otto has 10 for the check-in and 50 as a friend; Mira gets her 50 only now, not when the code
  // was entered.
  assert.deepEqual([await otto.balance(), await mira.balance()], [60, 50]);
  assert.deepEqual(await mira.ask("GET member/invite"), { code, invited: 1, activated: 1, rewarded: 1 });
  assert.equal((await mira.ask("GET member/messages")).items[0].kind, "friend");

  // A new account on the same device isn't another friend.
  await otto.ask("DELETE account/me", { body: { password: "correct horse" } });
  assert.equal(await bind(await join("otto2", "otto"), code), "not_eligible");
  const nina = await join("nina");
  await bind(nina, code);
  await nina.ask("POST member/checkin");
  // Nina gets her 50 all the same, but Mira is paid for one friend only and stays at 50.
  assert.deepEqual([await nina.balance(), await mira.balance()], [60, 50]);
  await mira.ask("DELETE account/me", { body: { password: "correct horse" } });
  assert.equal(await bind(await join("paul"), code), "invalid_code");
  assert.equal(await nina.balance(), 60);
});

test("messages are their member's own; everybody may see what there is to earn", async (t) => {
  const { cloud, join } = await openCloud(t);
  const mira = await join("mira");
  const otto = await join("otto");
  const [welcome] = (await mira.ask("GET member/messages")).items;
  assert.deepEqual([welcome.kind, welcome.read], ["welcome", false]);
  // An id that doesn't exist is passed over and doesn't spoil the request.
  const ids = [welcome.id, "nothing"];
  const act = (who: typeof mira, action: string, body: unknown) => who.ask(`POST member/messages/${action}`, { body });
  assert.deepEqual(
    [await act(otto, "read", { ids }), await act(otto, "delete", { ids })],
    [{ count: 0 }, { count: 0 }],
  );
  assert.deepEqual(await mira.ask("GET member/messages/unread-count"), { count: 1 });
  // Only what changes is counted: the second time there is nothing unread left.
  assert.deepEqual(
    [await act(mira, "read", { all: true }), await act(mira, "read", { ids })],
    [{ count: 1 }, { count: 0 }],
  );
  assert.deepEqual(
    [await act(mira, "delete", { ids }), await act(mira, "delete", { ids: [7] })],
    [{ count: 1 }, "bad_request"],
  );
  assert.deepEqual(await mira.ask("GET member/messages"), { items: [], next_cursor: null });

  // Goes around `ask`, so no token is sent.
  const look = async (what: string) => (await cloud.call("GET", `/api/v1/member/public/${what}`)).json;
  assert.deepEqual([(await look("checkin")).signed, (await look("tasks")).daily[0].state], [[], "todo"]);
  assert.deepEqual((await look("welfare")).items[2].monthly_limit_per_user, 1);
  assert.match((await look("rules")).invite[0], /50 points/);
  assert.equal((await cloud.call("GET", "/api/v1/member/hub")).status, 401);
});
