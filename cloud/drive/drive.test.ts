/*
 * Tests the drive from outside, over HTTP: a test starts a cloud, signs devices in, calls the API
 * and follows the addresses that the answers contain. The helper openDrive gives the tools for it.
 * A device's ask sends its access token and, if set, its vault token, while put and get send
 * neither and rely on the address alone. Time passes by moving cloud.clockOffsetMs, and lowered
 * limits let small inputs reach a refusal. Some tests also stop the cloud and start it again to
 * see what outlasts that.
 */
import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { NodeHttpClient } from "../../src/platform/http.node.ts";
import { TestCloud } from "../test-cloud.node.ts";

const MONTH_MS = 31 * 24 * 60 * 60_000;

/** A cloud and somebody's devices on it: `ask("GET files?…")` gives the answer's JSON, or the code of its refusal. */
async function openDrive(t: TestContext, limits: Readonly<Record<string, number>> = {}) {
  const cloud = await TestCloud.start(t, limits);
  const http = new NodeHttpClient({ cloud: cloud.place });
  t.after(() => http.close());
  const password = "correct horse";
  // Registers first and logs in if that gives no access token, as when the account exists already.
  // A second device under the default username therefore joins the same account, while another
  // username gets its own.
  const signIn = async (device: string, username = "mira") => {
    // The device's id is its name in hex, padded with zeros to 32 digits: "phone" gives 70686f6e65
    // and 22 zeros. Signing in again under the same name therefore means the same device.
    const body = {
      username,
      password,
      device: { id: Buffer.from(device).toString("hex").padEnd(32, "0"), name: device, platform: "android" },
    };
    const made = await cloud.call("POST", "/api/v1/account/register", { body });
    const login = { ...body, channel: "username", target: username };
    const { json } = made.json.access_token
      ? made
      : await cloud.call("POST", "/api/v1/account/login/password", { body: login });
    // An object rather than a plain value, because ask reads it at every call: a test opens or
    // closes the private space for a device by assigning to it.
    const state = { vault: null as string | null };
    const ask = async (line: string, body?: unknown) => {
      const [method, where] = line.split(" ") as [string, string];
      const headers: Record<string, string> = state.vault === null ? {} : { "x-drive-vault": state.vault };
      const answer = await cloud.call(method, `/api/v1/drive/${where}`, { token: json.access_token, body, headers });
      // A refusal isn't thrown but returned as its code. An answer without an error comes back
      // whole, and that may be null.
      return answer.json?.error?.code ?? answer.json;
    };
    const put = async (url: string, bytes: string | Uint8Array, method = "PUT") => {
      // Counts bytes, not characters: "é" has a length of 2 here.
      const length = String(Buffer.byteLength(bytes));
      const answer = await http.send({ method, url, headers: [["Content-Length", length]], body: bytes });
      await answer.bytes();
      return answer.status;
    };
    // Announces the file, sends its bytes and completes it. Without other contents a file holds
    // its own name, so "b 10" has 4 bytes and "电影" has 6.
    const upload = async (name: string, bytes: string | Uint8Array = name, parent: string | null = null) => {
      const file = { name, size: Buffer.byteLength(bytes), ...(parent !== null && { parent_id: parent }) };
      const target = await ask("POST uploads", file);
      assert.equal(await put(target.url, bytes), 204);
      return ask(`POST uploads/${target.upload_id}/complete`);
    };
    return { ask, put, upload, state };
  };
  const get = async (url: string, headers: Record<string, string> = {}) => {
    const answer = await http.send({ method: "GET", url, headers: Object.entries(headers) });
    // The headers become a Map, so looking one up needs the exact spelling, such as
    // "Content-Type".
    return { status: answer.status, headers: new Map(answer.headers), text: await answer.text() };
  };
  // The directory is read anew at each call, so a test can wait for it to change.
  return { cloud, signIn, get, contents: () => readdirSync(path.join(cloud.place.folder, "drive")) };
}

const namesOf = ({ items }: { items: { name: string }[] }) => items.map(({ name }) => name);

test("a folder's list can be read from any place, and counts what it shows", async (t) => {
  const { cloud, signIn } = await openDrive(t);
  // Five minutes before April in UTC. With a minute between uploads, the first five files fall
  // into March and the other four into April, so the list by time crosses a month.
  cloud.clockOffsetMs = Date.UTC(2030, 2, 31, 23, 55) - Date.now();
  const { ask, upload } = await signIn("phone");
  const folder = await ask("POST folders", { name: "Films" });
  // As the names are also the contents, some sizes are equal: "B" and "7" have 1 byte, "b 9",
  // "zug" and "安" have 3. Sorting by size then needs a stable order among equals, or pages would
  // repeat or lose entries.
  const names = ["b 10", "b 9", "B", "äpfel", "7", "电影", "é", "zug", "安"];
  for (const name of names) {
    await upload(name, name, folder.id);
    cloud.clockOffsetMs += 60_000;
  }
  for (const name of ["x", "a"]) await ask("POST folders", { name, parent_id: folder.id });

  for (const sort of ["time", "name", "size"]) {
    for (const order of ["asc", "desc"]) {
      const query = `parent=${folder.id}&sort=${sort}&order=${order}`;
      const all = namesOf(await ask(`GET files?${query}&limit=200`));
      const pages = [];
      // The empty string asks for the first page, since it adds no cursor to the query, and null
      // ends the loop. The 11 entries come as 4, 4 and 3.
      for (let cursor: string | null = ""; cursor !== null; ) {
        const page = await ask(`GET files?${query}&limit=4${cursor && `&cursor=${cursor}`}`);
        pages.push(...namesOf(page));
        cursor = page.next_cursor;
      }
      assert.deepEqual(pages, all);
      const stats = await ask(`GET files/stats?${query}`);
      assert.deepEqual([stats.folders, stats.files], [2, names.length]);
      // Jumps to the last entry of a bucket: one that starts at index 2 and counts 3 must lead to
      // index 4 of the whole list. That checks the place, the start index and the count together.
      for (const { seek, start_index: start, count } of stats.buckets) {
        const page = await ask(`GET files?${query}&limit=${count}&seek=${seek}&skip=${count - 1}`);
        assert.equal(namesOf(page)[0], all[start + count - 1], `${sort} ${order}`);
      }
      // Skipping without a place counts from the start of the list, so this gives the indexes 5, 6
      // and 7.
      assert.deepEqual(namesOf(await ask(`GET files?${query}&limit=3&skip=5`)), all.slice(5, 8));
    }
  }
  const byName = await ask(`GET files?parent=${folder.id}&sort=name&order=asc&limit=50`);
  // Folders come before files, whatever their names. Numbers within names go by value, so "b 9"
  // precedes "b 10", and accented letters stand with their plain ones: "äpfel" before "B", "é"
  // before "zug".
  assert.deepEqual(namesOf(byName), ["a", "x", "7", "安", "电影", "äpfel", "B", "b 9", "b 10", "é", "zug"]);
  assert.deepEqual(namesOf(await ask("GET files?sort=name&order=asc&limit=50&kind=folder")), ["Films"]);

  // Entries that go between two pages shift nothing.
  const first = await ask(`GET files?parent=${folder.id}&sort=name&order=asc&limit=4`);
  // The fourth entry is "安", the last of the first page and so the one the cursor was made from.
  // Were the cursor a mere count of 4, the next page would now begin at "äpfel" and lose "电影".
  await ask(`POST files/${first.items[3].id}/trash`);
  const next = await ask(`GET files?parent=${folder.id}&sort=name&order=asc&limit=2&cursor=${first.next_cursor}`);
  assert.deepEqual(namesOf(next), ["电影", "äpfel"]);
});

test("what can't be done is refused, and changes nothing", async (t) => {
  // Three nested folders reach the depth, and the eighth entry fills the account, so both limits
  // are met with few calls.
  const { signIn } = await openDrive(t, { depth: 3, entries: 8 });
  const { ask, upload } = await signIn("phone");
  const stranger = await signIn("tablet", "otto");
  const file = await upload("a.txt");
  const outer = await ask("POST folders", { name: "outer" });
  const inner = await ask("POST folders", { name: "inner", parent_id: outer.id });
  const deepest = await ask("POST folders", { name: "deepest", parent_id: inner.id });
  // All cases run on the same drive, so each relies on the earlier ones having changed nothing.
  // Names that somebody typed are refused when they are taken or contain a slash.
  const cases: [line: string, body: unknown, code: string][] = [
    ["POST folders", { name: "outer" }, "name_conflict"],
    ["POST folders", { name: " a/b " }, "bad_request"],
    ["POST folders", { name: "x", parent_id: file.id }, "not_found"],
    ["POST folders", { name: "x", parent_id: deepest.id }, "too_deep"],
    [`POST files/${outer.id}/move`, { parent_id: deepest.id }, "move_into_self"],
    [`POST files/${outer.id}/move`, { parent_id: outer.id }, "move_into_self"],
    [`POST files/${file.id}/rename`, { name: "outer" }, "name_conflict"],
    [`POST files/${file.id}/star`, { starred: 1 }, "bad_request"],
    ["GET files?sort=name&order=asc&limit=10&cursor=WzFd", undefined, "bad_request"],
    ["GET files/recent?limit=10&cursor=1.x'--", undefined, "bad_request"],
    ["GET files/nothing/path", undefined, "not_found"],
  ];
  for (const [line, body, code] of cases) assert.equal(await ask(line, body), code, line);
  // For another account, an entry that exists answers just like one that doesn't, so its id gives
  // nothing away.
  assert.equal(await stranger.ask(`GET files/${file.id}/download`), "not_found");
  assert.equal(await stranger.ask(`POST files/${file.id}/move`, { parent_id: null }), "not_found");

  // Nobody chose these names.
  assert.deepEqual([(await upload("a.txt")).name, (await upload("a.txt")).name], ["a (2).txt", "a (3).txt"]);
  // The name of an upload is mended instead of refused: the slash and the line break each become
  // an underscore.
  assert.equal((await upload("../b\n.txt")).name, ".._b_.txt");
  await upload("last");
  // The file and three folders from the start, two more "a.txt", the mended name and "last" make
  // eight. An entry left behind by a refused case would have filled the account one step earlier.
  assert.equal(await ask("POST folders", { name: "one more" }), "too_many_items");
});

test("what is deleted comes back to where it was, or goes for good after a month", async (t) => {
  const { cloud, signIn, contents } = await openDrive(t);
  const { ask, upload } = await signIn("phone");
  const folder = await ask("POST folders", { name: "folder" });
  // Sizes of 1 and 2 bytes let the quota tell later which of the two is still there.
  const [early, late] = [await upload("early", "1", folder.id), await upload("late", "22", folder.id)];
  await ask(`POST files/${early.id}/trash`);
  // Sets the two deletions apart, so that the trash, newest first, has a definite order.
  cloud.clockOffsetMs += 1000;
  await ask(`POST files/${folder.id}/trash`);
  // This file was never deleted itself, but it can't be reached inside a deleted folder. The trash
  // doesn't list it on its own either, only the folder that holds it.
  assert.equal(await ask(`GET files/${late.id}/download`), "not_found");
  assert.deepEqual(namesOf(await ask("GET files/search?q=&limit=50")), []);
  assert.deepEqual(namesOf(await ask("GET trash?limit=50")), ["folder", "early"]);

  // Takes the name while the folder is in the trash, so the restored one has to step aside to
  // "folder (2)".
  await ask("POST folders", { name: "folder" });
  assert.deepEqual([(await ask(`POST trash/${folder.id}/restore`)).name], ["folder (2)"]);
  // The way back goes by the folder's id, so its new name doesn't matter.
  assert.equal((await ask(`POST trash/${early.id}/restore`)).parent_id, folder.id);
  assert.equal((await ask(`GET files?parent=${folder.id}&sort=name&order=asc&limit=50`)).items.length, 2);

  await ask(`POST files/${early.id}/trash`);
  await ask(`POST files/${folder.id}/trash`);
  // What lies in the trash still takes up room: 1 byte and 2 bytes.
  assert.equal((await ask("GET quota")).used_bytes, 3);
  // The 2 bytes of "late" go with the folder. The other file was deleted on its own before that,
  // so it stays in the trash with its 1 byte.
  await ask(`DELETE trash/${folder.id}`);
  assert.equal((await ask("GET quota")).used_bytes, 1);
  // Its folder is gone.
  assert.equal((await ask(`POST trash/${early.id}/restore`)).parent_id, null);
  await ask(`POST files/${early.id}/trash`);
  await cloud.stop();
  cloud.clockOffsetMs += MONTH_MS;
  // The drive tidies as it starts, so nothing has to wait for the timer.
  await cloud.startAgain();
  // The start doesn't wait for the tidying, hence the polling. If the bytes stayed on disk, this
  // would go on without end instead of failing.
  while (contents().length > 0) await wait(10);
});

test("the private space is seen by nobody without its token, and by no list with it", async (t) => {
  const { signIn } = await openDrive(t);
  const { ask, upload, state } = await signIn("phone");
  const file = await upload("diary");
  // Starred, and with a name that matches "d", the file would be in the lists below if it weren't
  // private.
  await ask(`POST files/${file.id}/star`, { starred: true });
  assert.equal(await ask("POST vault/unlock", { password: "1234", remember: false }), "not_found");
  // Three characters are too few, while four are accepted in the next call.
  assert.equal(await ask("POST vault/setup", { password: "123", remember: false }), "vault_bad_password");
  const { token, root_id: root, device_key: key } = await ask("POST vault/setup", { password: "1234", remember: true });
  // Moving something in needs an open space too, not only taking something out.
  assert.equal(await ask(`POST files/${file.id}/move`, { parent_id: root }), "vault_locked");
  state.vault = token;
  assert.equal((await ask(`POST files/${file.id}/move`, { parent_id: root })).parent_id, root);
  const lists = ["search?q=d&limit=50", "recent?limit=50", "starred?limit=50", "arrivals"];
  for (const list of lists) assert.deepEqual((await ask(`GET files/${list}`)).items, [], list);
  assert.deepEqual(namesOf(await ask(`GET files?parent=${root}&sort=name&order=asc&limit=50`)), ["diary"]);
  // The top of the drive doesn't show the private root, even to a caller who holds the token.
  assert.deepEqual(await ask("GET files?sort=name&order=asc&limit=50"), { items: [], next_cursor: null });
  const inside = await ask("POST folders", { name: "inside", parent_id: root });
  // The path leaves out the private root and begins with the first folder below it.
  assert.deepEqual(namesOf(await ask(`GET files/${inside.id}/path`)), ["inside"]);

  state.vault = null;
  for (const line of [`GET files/${file.id}/download`, `POST files/${file.id}/trash`, "GET trash?vault=1&limit=50"]) {
    assert.equal(await ask(line), "vault_locked", line);
  }
  state.vault = token;
  // A second session beside the first, so that the change of password can be seen to end one and
  // spare the other.
  const other = (await ask("POST vault/unlock", { password: "1234", remember: false })).token;
  // Sent with the first token, whose session goes on. The other session and the remembered device
  // key are no longer valid afterwards.
  assert.equal(await ask("POST vault/password", { old_password: "1234", new_password: "a new one" }), null);
  state.vault = other;
  assert.equal(await ask(`GET files/${file.id}/download`), "vault_locked");
  state.vault = token;
  assert.equal(await ask("POST vault/unlock", { device_key: key, remember: false }), "vault_device_revoked");
  assert.equal(typeof (await ask(`GET files/${file.id}/download`)).url, "string");
  // The token is still sent after this, but its session has ended.
  await ask("POST vault/lock");
  assert.equal(await ask(`GET files/${file.id}/download`), "vault_locked");
  const guess = () => ask("POST vault/unlock", { password: "1234", remember: false });
  // The guesses go one after another, with the password that was replaced. A Set keeps the order
  // of first appearance, so the first guess must be called wrong and a later one, by the sixth at
  // the latest, must be throttled.
  const answers = [await guess(), await guess(), await guess(), await guess(), await guess(), await guess()];
  assert.deepEqual([...new Set(answers)], ["vault_wrong_password", "vault_throttled"]);
});

test("a folder hides what is on its way into it and what was deleted from it, too", async (t) => {
  const { signIn } = await openDrive(t);
  const { ask, put, upload, state } = await signIn("phone");
  const { id: folder } = await ask("POST folders", { name: "Diaries" });
  const { id: deleted } = await upload("deleted", "x", folder);
  // Deleted while the folder is still an ordinary one, so it has to become private afterwards,
  // from within the trash.
  await ask(`POST files/${deleted}/trash`);
  // Sends the bytes but doesn't complete the upload, so a test can change the folder in between.
  // The length in characters serves as the size because the names are plain ASCII.
  const begin = async (name: string) => {
    const { upload_id: id, url } = await ask("POST uploads", { name, size: name.length, parent_id: folder });
    await put(url, name);
    return id;
  };
  const [late, later] = [await begin("late"), await begin("later")];
  const { token, root_id: root } = await ask("POST vault/setup", { password: "1234", remember: false });
  state.vault = token;
  await ask(`POST files/${folder}/move`, { parent_id: root });
  state.vault = null;
  // Completing needs no vault token, although the folder became private after the upload was
  // announced. The file still lands where it was meant to go.
  assert.equal((await ask(`POST uploads/${late}/complete`)).parent_id, folder);
  state.vault = token;
  await ask(`POST files/${folder}/trash`);
  state.vault = null;
  // With its folder in the trash, the file goes to the private root and not to the ordinary top,
  // where anybody with the account would see it.
  assert.equal((await ask(`POST uploads/${later}/complete`)).parent_id, root);
  for (const list of ["files/recent", "trash"]) assert.deepEqual((await ask(`GET ${list}?limit=50`)).items, [], list);

  // What was deleted doesn't come out with it.
  state.vault = token;
  await ask(`POST trash/${folder}/restore`);
  // The folder becomes ordinary again and takes "late" with it. The file "later" stays behind, as
  // it lies in the private root.
  await ask(`POST files/${folder}/move`, { parent_id: null });
  assert.deepEqual(namesOf(await ask("GET files/recent?limit=50")), ["late"]);
  assert.deepEqual((await ask("GET trash?limit=50")).items, []);
  // The folder it came from is no longer private, so it returns to the private root instead of
  // following the folder out.
  assert.equal((await ask(`POST trash/${deleted}/restore`)).parent_id, root);
});

test("addresses of private files work while the space is open in which they were given, and films keep it open", async (t) => {
  const { cloud, signIn, get } = await openDrive(t);
  const [phone, tablet] = [await signIn("phone"), await signIn("tablet")];
  const picture = await sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } })
    .png()
    .toBuffer();
  // This thumbnail address, like the ordinary one below, is from before the file became private.
  const { id, thumb_url: early } = await phone.upload("photo.png", picture);
  const addressOf = async ({ ask }: typeof phone) => (await ask(`GET files/${id}/download`)).url as string;
  const ordinary = await addressOf(phone);
  const { token, root_id: root } = await phone.ask("POST vault/setup", { password: "1234", remember: false });
  phone.state.vault = token;
  // Both devices belong to one account, so the same password opens the same space, but each gets a
  // session of its own.
  tablet.state.vault = (await tablet.ask("POST vault/unlock", { password: "1234", remember: false })).token;
  const { thumb_url: thumbnail } = await phone.ask(`POST files/${id}/move`, { parent_id: root });
  const [file, elsewhere] = [await addressOf(phone), await addressOf(tablet)];
  const statuses = async () => {
    const answers = await Promise.all([file, thumbnail, elsewhere, ordinary, early].map((url) => get(url)));
    return answers.map(({ status }) => status);
  };
  // In the order of the list above: the three addresses given by an open space work, and the two
  // from before the move have stopped working.
  assert.deepEqual(await statuses(), [200, 200, 200, 403, 403]);
  const foreign = new URL(elsewhere).searchParams.get("vault")!;
  // Both sessions are open at this point, and still the tablet's can't be put into the phone's
  // address.
  assert.equal((await get(file.replace(/vault=[^&]+/, `vault=${foreign}`))).status, 403);

  // Ends the tablet's session only, so just the third address changes.
  await tablet.ask("POST vault/lock");
  assert.deepEqual(await statuses(), [200, 200, 403, 403, 403]);

  // Somebody watches for longer than an unused space stays open.
  const expected = [200, 200, 403];
  // Reading the film counts as use: the second get comes 6 hours after the start but 3 after the
  // last one, and works. Five hours without a request are too many.
  for (const [i, hours] of [3, 3, 5].entries()) {
    cloud.clockOffsetMs += hours * 60 * 60_000;
    assert.equal((await get(file)).status, expected[i]);
  }
});

test("a photo stands in the month in which it was taken, whenever it came", async (t) => {
  const { cloud, signIn } = await openDrive(t);
  cloud.clockOffsetMs = Date.UTC(2030, 2, 15) - Date.now();
  const { ask, upload } = await signIn("phone");
  // Makes a small but real JPEG. The date is plain text in its Exif data, so impossible ones can
  // be written as well.
  const photo = (date: string) => {
    const picture = sharp({ create: { width: 8, height: 8, channels: 3, background: "red" } });
    return picture
      .withExif({ IFD2: { DateTimeOriginal: date } })
      .jpeg()
      .toBuffer();
  };
  // Breaks off after 60 bytes, before a usable date, although the whole picture had a valid one.
  const cut = (await photo("2019:07:14 18:03:22")).subarray(0, 60);
  // The month is the one in which the photo has to appear. Those without a usable date fall back
  // to their arrival in March 2030.
  const photos: [name: string, bytes: string | Uint8Array, month: string][] = [
    // It was still July where it was taken.
    ["summer.jpg", await photo("2019:07:31 23:59:59"), "2019-07"],
    ["also summer.jpg", await photo("2019:07:01 00:00:00"), "2019-07"],
    ["old.jpg", await photo("1958:12:24 19:00:00"), "1958-12"],
    ["never set.jpg", await photo("0000:00:00 00:00:00"), "2030-03"],
    ["from the future.jpg", await photo("2099:01:01 00:00:00"), "2030-03"],
    ["cut.jpg", cut, "2030-03"],
    ["lie.jpg", `Exif\0\0II*\0\xff\xff\xff\xff`, "2030-03"],
  ];
  for (const [name, bytes] of photos) await upload(name, bytes);
  // Offsets in minutes, from 12 hours behind UTC to 14 ahead. Were the dates of the photos shifted
  // by them, the last second of July would slip into August and the first of July into June. The
  // arrivals, in the middle of March, stay in March either way.
  for (const zone of [-720, 0, 840]) {
    const { months } = await ask(`GET files/timeline?category=image&tz=${zone}`);
    assert.deepEqual(
      months.map(({ month, count }: { month: string; count: number }) => `${month} ${count}`),
      ["2030-03 4", "2019-07 2", "1958-12 1"],
    );
    // The timeline's counts must agree with what the months really list. One file per page sends
    // every step through the cursor.
    for (const { month, count } of months) {
      const names: string[] = [];
      for (let cursor: string | null = ""; cursor !== null; ) {
        const query = `category=image&month=${month}&tz=${zone}&limit=1${cursor && `&cursor=${cursor}`}`;
        const page = await ask(`GET files/recent?${query}`);
        names.push(...namesOf(page));
        cursor = page.next_cursor;
      }
      const expected = photos.filter(([, , own]) => own === month).map(([name]) => name);
      assert.deepEqual([names.length, names.sort()], [count, expected.sort()]);
    }
  }
  // This list goes by arrival, so the last upload is first and the photo dated 2099 isn't.
  assert.equal(namesOf(await ask("GET files/recent?limit=1"))[0], "lie.jpg");
});

test("months begin where the person is, and films go on where they were stopped", async (t) => {
  const { cloud, signIn } = await openDrive(t);
  // At 20:00 UTC on the last day of March it is already 04:00 on the first of April, 480 minutes
  // further east. The file has no date of its own, so its arrival decides the month.
  cloud.clockOffsetMs = Date.UTC(2030, 2, 31, 20) - Date.now();
  const phone = await signIn("phone");
  const photo = await phone.upload("p.jpg");
  for (const [zone, month] of [
    [0, "2030-03"],
    [480, "2030-04"],
  ] as const) {
    const { months } = await phone.ask(`GET files/timeline?category=image&tz=${zone}`);
    assert.deepEqual(months, [{ month, count: 1 }]);
    const page = await phone.ask(`GET files/recent?category=image&month=${month}&tz=${zone}&limit=200`);
    assert.equal(page.items[0].id, photo.id);
  }
  const film = await phone.upload("f.mkv");
  const save = (position_ms: number) =>
    phone.ask(`POST files/${film.id}/position`, { position_ms, duration_ms: 600_000 });
  await save(60_000);
  // Four seconds into the film is too early to count, so the minute that was saved before stays.
  await save(4_000);
  cloud.clockOffsetMs += 5_000;
  const { items } = await phone.ask("GET files/resume");
  assert.deepEqual([items[0].file.id, items[0].position_ms], [film.id, 60_000]);
  // The clock keeps running during the test, so the age has a lower bound and a generous upper one
  // instead of an exact value.
  assert.ok(items[0].age_ms >= 5_000 && items[0].age_ms < 60_000);
  // With 25 of 600 seconds left the film counts as watched and leaves the list.
  await save(575_000);
  assert.deepEqual(await phone.ask("GET files/resume"), { items: [] });

  // Signs in after the photo and the film came, so they aren't new to this device.
  const tablet = await signIn("tablet");
  assert.equal((await tablet.ask("GET files/arrivals")).count, 0);
  cloud.clockOffsetMs += 1000;
  await phone.upload("new");
  assert.deepEqual(namesOf(await tablet.ask("GET files/arrivals")), ["new"]);
  // What a device uploaded itself is no arrival for it.
  assert.equal((await phone.ask("GET files/arrivals")).count, 0);
  await tablet.ask("POST files/arrivals/seen");
  assert.equal((await tablet.ask("GET files/arrivals")).count, 0);
});

test("an upload counts only when it is what was announced, and its room is free again when it ends", async (t) => {
  const { cloud, signIn, contents } = await openDrive(t, {
    partBytes: 4,
    uploads: 2,
    fileBytes: 100,
    storageBytes: 50,
  });
  const { ask, put } = await signIn("phone");
  // The content type holds a line break that would start another header if it were passed on. The
  // finished file has "text/plain" instead, which fits its name.
  const announce = (size: number) =>
    ask("POST uploads/multipart", { name: "f.txt", size, content_type: "a/b\r\nX: 1" });
  assert.deepEqual(
    [await announce(101), await announce(51), await announce(-1)],
    ["file_too_large", "quota_exceeded", "bad_request"],
  );
  // Ten bytes in parts of 4 make 4, 4 and 2.
  const { upload_id: id, part_count: count } = await announce(10);
  assert.equal(count, 3);
  await announce(20);
  // One more byte would fit, as only 30 of 50 are reserved. It is the number of open uploads that
  // stops the third.
  assert.deepEqual([await announce(1), (await ask("GET quota")).reserved_bytes], ["too_many_uploads", 30]);

  const target = (part: number) => ask(`POST uploads/${id}/parts/${part}/url`);
  const second = await target(2);
  // Parts count from 1, so the second begins at byte 4, and a fourth doesn't exist.
  assert.deepEqual([second.offset, second.length, await target(4)], [4, 4, "not_found"]);
  // Seven bytes don't match the announced 4. The refusal doesn't use up the address, which then
  // takes the right ones.
  assert.deepEqual([await put(second.url, "toolong"), await put(second.url, "efgh")], [409, 204]);
  // The address holds for its own part only: with the number exchanged it is refused.
  assert.equal(await put(second.url.replace(/\/2\?/, "/1?"), "abcd"), 403);
  assert.deepEqual((await ask(`GET uploads/${id}/parts`)).parts, [{ number: 2, size: 4 }]);
  assert.equal(await ask(`POST uploads/${id}/complete`), "upload_incomplete");
  // The parts arrive in the order 2, 3, 1, since their numbers and not their arrival decide where
  // they belong.
  await put((await target(3)).url, "ij");
  await put((await target(1)).url, "abcd");
  const file = await ask(`POST uploads/${id}/complete`);
  assert.deepEqual([file.size, file.content_type], [10, "text/plain"]);
  // Completing again gives the same file instead of a second one, so an app that missed the answer
  // can simply repeat the call.
  assert.deepEqual(await ask(`POST uploads/${id}/complete`), { ...file, thumb_url: null });
  assert.equal(await put(second.url, "EFGH"), 404);
  // Deleting an upload that is complete doesn't touch the file that came of it.
  await ask(`DELETE uploads/${id}`);
  assert.equal((await ask("GET files/recent?limit=50")).items.length, 1);

  const other = await announce(5);
  assert.equal(await (await signIn("tablet", "otto")).ask(`POST uploads/${other.upload_id}/complete`), "not_found");
  await cloud.stop();
  // After 25 hours both open uploads, of 20 and 5 bytes, have expired and given back their room.
  cloud.clockOffsetMs += 25 * 60 * 60_000;
  await cloud.startAgain();
  const later = await signIn("phone");
  assert.equal((await later.ask("GET quota")).reserved_bytes, 0);
  assert.equal(await later.ask(`POST uploads/${other.upload_id}/complete`), "not_found");
  // Whoever was closed before the answer came may ask late.
  assert.equal((await later.ask(`POST uploads/${id}/complete`)).id, file.id);
  // Only the finished file's bytes are left on disk.
  assert.equal(contents().length, 1);
});

test("downloads go on where they broke off, and only with the address that was given", async (t) => {
  const { cloud, signIn, get } = await openDrive(t);
  const { ask, upload } = await signIn("phone");
  const file = await upload("a.txt", "0123456789");
  const { url, headers } = await ask(`GET files/${file.id}/download`);
  // The address needs no further headers, so whatever can fetch a URL can load the file.
  assert.equal(headers, null);
  const whole = await get(url);
  assert.deepEqual([whole.status, whole.text, whole.headers.get("Content-Type")], [200, "0123456789", "text/plain"]);
  const etag = whole.headers.get("ETag")!;
  // Goes on at byte 7 of 10 if the file is still the one with this tag. With another tag the whole
  // file comes with status 200, so that pieces of two different files are never joined.
  const rest = await get(url, { range: "bytes=7-", "if-range": etag });
  assert.deepEqual([rest.status, rest.text, rest.headers.get("Content-Range")], [206, "789", "bytes 7-9/10"]);
  assert.equal((await get(url, { range: "bytes=7-", "if-range": '"other"' })).status, 200);
  // The last byte is number 9, so a range from 10 has nothing to give, and the answer names the
  // full size instead.
  assert.deepEqual((await get(url, { range: "bytes=10-" })).headers.get("Content-Range"), "bytes */10");
  // The other file belongs to the same account, yet its id can't be put into this address.
  assert.equal((await get(url.replace(file.id, (await upload("b")).id))).status, 403);
  cloud.clockOffsetMs += 25 * 60 * 60_000;
  assert.equal((await get(url)).status, 403);
});

test("the cloud gets what it can, and says why it can't get the rest", async (t) => {
  const film = Buffer.alloc(3_000_000, "film");
  let changed = false;
  // The key is the path exactly as it is requested, so the space stays encoded.
  const answers: Record<string, (request: IncomingMessage, response: ServerResponse) => unknown> = {
    "/a%20film.bin": (_, response) => response.writeHead(200, { "content-type": "video/mp4" }).end(film),
    "/moved": (_, response) => response.writeHead(302, { location: "/clip.webm" }).end(),
    "/clip.webm": (_, response) => response.end("clip"),
    "/broken.mp4": ({ headers }, response) => {
      // Without a Range header the start is 0. The first request gets 1,000,000 bytes before the
      // connection breaks, and one that asks to go on gets the rest.
      const start = Number(/bytes=(\d+)-/.exec(headers.range ?? "")?.[1] ?? 0);
      const range = { "content-range": `bytes ${start}-${film.length - 1}/${film.length}` };
      response.writeHead(start > 0 ? 206 : 200, { etag: '"1"', "content-length": film.length - start, ...range });
      if (start > 0) response.end(film.subarray(start));
      else response.write(film.subarray(0, 1_000_000), () => setTimeout(() => response.destroy(), 50));
    },
    // By now it has another file, and it doesn't look at the condition of the request.
    "/changed.mp4": ({ headers }, response) => {
      const start = Number(/bytes=(\d+)-/.exec(headers.range ?? "")?.[1] ?? 0);
      // The first request gets the old film, later ones a shorter file. A resumed answer carries
      // no tag, so only the total in Content-Range, 2,000,000 instead of 3,000,000, tells that the
      // file is another one.
      const [file, etag] = changed ? [Buffer.alloc(2_000_000, "new"), '"2"'] : [film, '"1"'];
      const range = { "content-range": `bytes ${start}-${file.length - 1}/${file.length}` };
      response.writeHead(start > 0 ? 206 : 200, {
        ...(start === 0 && { etag }),
        "content-length": file.length - start,
        ...range,
      });
      if (changed) return response.end(file.subarray(start));
      // Set before the connection breaks, so that the next attempt already meets the new file.
      changed = true;
      return response.write(file.subarray(0, 1_000_000), () => setTimeout(() => response.destroy(), 50));
    },
    "/page": (_, response) => response.writeHead(200, { "content-type": "text/html" }).end("<html>"),
    "/list.txt": (_, response) => response.end("#EXTM3U\n"),
    "/private": (_, response) => response.writeHead(403).end(),
    "/gone": (_, response) => response.writeHead(404).end(),
    "/huge": (_, response) => response.writeHead(200, { "content-length": 1e9 }).write("x"),
  };
  const server = createServer((request, response) => void answers[request.url!]!(request, response)).listen(0);
  t.after(() => server.close().closeAllConnections());
  const base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The test server runs on this machine, which downloads may not reach without the first limit,
  // as the next test shows. The size limit lies above the film's 3,000,000 bytes and far below
  // what "/huge" announces.
  const limits = { cloudDownloadsFromHere: 1, cloudDownloadRetryMs: 10, cloudDownloadBytes: 5_000_000 };
  const { signIn, get } = await openDrive(t, limits);
  const { ask, state } = await signIn("phone");
  // The outcome is the name and size of the finished file, or else the code of the error. A title
  // replaces the name from the address, and the content type then gives the ending: "My film"
  // becomes "My film.mp4".
  const cases: [place: string, title: string | null, outcome: string][] = [
    ["/a%20film.bin", "My film", "My film.mp4 3000000"],
    ["/moved", null, "clip.webm 4"],
    ["/broken.mp4", null, "broken.mp4 3000000"],
    ["/changed.mp4", null, "changed.mp4 2000000"],
    ["/page", null, "unsupported"],
    ["/list.txt", null, "unsupported"],
    ["/private", null, "needs_login"],
    ["/gone", null, "unreachable"],
    ["/huge", null, "too_large"],
  ];
  for (const [place, title] of cases) await ask("POST offline", { url: base + place, title });
  const list = async () =>
    (await ask("GET offline")).items as { url: string; state: string; error: string; file_id: string }[];
  let items = await list();
  // Failed downloads also leave these two states, so the loop ends once every download has an
  // outcome.
  while (items.some(({ state }) => state === "queued" || state === "running")) {
    await wait(20);
    items = await list();
  }
  const files = (await ask("GET files/recent?limit=50")).items as { id: string; name: string; size: number }[];
  for (const [place, , outcome] of cases) {
    const { error, file_id: id } = items.find(({ url }) => url === base + place)!;
    const file = files.find((candidate) => candidate.id === id);
    assert.equal(file ? `${file.name} ${file.size}` : error, outcome, place);
  }
  const changedId = files.find(({ name }) => name === "changed.mp4")!.id;
  // The right size alone wouldn't show that the start was fetched again, so the first bytes are
  // checked too.
  const { text } = await get((await ask(`GET files/${changedId}/download`)).url, { range: "bytes=0-2" });
  assert.equal(text, "new", "nothing of the earlier file is left");
  const { token, root_id } = await ask("POST vault/setup", { password: "sesame", remember: false });
  state.vault = token;
  // Uses the last download of the list, which has to be one that became a file.
  await ask(`POST files/${items.at(-1)!.file_id}/move`, { parent_id: root_id });
  assert.equal((await list()).length, items.length - 1, "nothing private is named");
  // These are refused when they are asked for and never join the list.
  for (const url of ["ftp://x.example/a", "https://x.example/a.m3u8?x", "file:///etc/passwd", ""]) {
    assert.equal(await ask("POST offline", { url, title: null }), "offline_unsupported", url);
  }
});

test("cloud downloads never reach this machine or its network", async (t) => {
  const { ask } = await (await openDrive(t)).signIn("phone");
  for (const host of ["127.0.0.1", "localhost:7420", "[::ffff:10.0.0.1]", "api.nimbrel.example", "2130706433"]) {
    await ask("POST offline", { url: `http://${host}/`, title: null });
  }
  // Starts with a null so that the loop asks at least once. An error stays null until the download
  // has been tried.
  let errors: unknown[] = [null];
  while (errors.includes(null)) {
    await wait(20);
    errors = (await ask("GET offline")).items.map(({ error }: { error: unknown }) => error);
  }
  assert.deepEqual([...new Set(errors)], ["blocked"]);
});

test("a job does what it can and tells what it had to skip; shares end with their files", async (t) => {
  const { signIn } = await openDrive(t);
  const { ask, upload } = await signIn("phone");
  const other = await signIn("tablet", "otto");
  const target = await ask("POST folders", { name: "target" });
  const files = [];
  for (const name of ["a", "b", "c"]) files.push(await upload(name));
  // Takes the name "a" in the target, so that the move has something to skip.
  await upload("a", "other", target.id);
  const { code } = await ask("POST shares", { file_id: files[1].id, expires_days: 0 });

  // Without ids the job takes what lies at the top, except "c": the target, "a" and "b". The
  // target can't go into itself and "a" meets its namesake, so two fail and only "b" moves.
  // Failures count as processed.
  const job = await ask("POST jobs", { action: "move", target_id: target.id, exclude: [files[2].id] });
  assert.deepEqual([job.state, job.total, job.processed, job.failed], ["done", 3, 3, 2]);
  const inTarget = await ask(`GET files?parent=${target.id}&sort=name&order=asc&limit=50`);
  assert.deepEqual(namesOf(inTarget), ["a", "b"]);
  assert.equal(await other.ask(`GET jobs/${job.id}`), "not_found");

  // The file has moved since it was shared, and the code still finds it, in lower case too.
  assert.deepEqual(await other.ask(`GET shares/code/${code.toLowerCase()}`), { name: "b", size: 1 });
  assert.equal((await other.ask(`POST shares/code/${code}/save`, {})).action, "save");
  await ask(`POST files/${files[1].id}/trash`);
  const deletion = await ask("POST jobs", { action: "trash", ids: [files[1].id, files[2].id] });
  assert.deepEqual([deletion.processed, deletion.failed], [2, 0], "what is gone already counts as deleted");
  // The share stops working while its file is merely in the trash, and emptying the trash removes
  // it from the list as well.
  assert.equal(await other.ask(`GET shares/code/${code}`), "share_not_found");
  await ask("DELETE trash");
  assert.deepEqual((await ask("GET shares?limit=50")).items, []);
  // The saved copy is an entry of the other account, so it outlives the original.
  const [copy] = (await other.ask("GET files/recent?limit=50")).items;
  assert.deepEqual([copy.name, copy.size], ["b", 1]);
});

test("pictures have thumbnails, and what only claims to be one has none", async (t) => {
  // Kept in a variable because the test changes this very object later. A millisecond is too short
  // to get a picture out of a film.
  const limits = { thumbnailMs: 1 };
  const { cloud, signIn, get } = await openDrive(t, limits);
  const { upload } = await signIn("phone");
  const film = await upload("aurora.mp4", readFileSync(path.join(import.meta.dirname, "../feed/clips/aurora.mp4")));
  assert.equal((await get(film.thumb_url)).status, 404);
  // The machine isn't as busy any more.
  limits.thumbnailMs = 600_000;
  await cloud.stop();
  await cloud.startAgain();
  // The address from before the restart still works, and the earlier failure isn't held against
  // the film.
  assert.equal((await get(film.thumb_url)).headers.get("Content-Type"), "image/webp");
  const photo = await sharp({ create: { width: 3000, height: 2000, channels: 3, background: "teal" } })
    .jpeg()
    .toBuffer();
  const { thumb_url: url } = await upload("photo.jpg", photo);
  const thumbnail = await get(url);
  assert.deepEqual([thumbnail.status, thumbnail.headers.get("Content-Type")], [200, "image/webp"]);
  // The file gets an address because of its name. Only asking for the thumbnail shows that there
  // is no picture in it.
  assert.equal((await get((await upload("fake.png", "no picture")).thumb_url)).status, 404);
  // Names the film that gave a thumbnail above, so a picture here would mean that the playlist had
  // been followed to a file on this machine.
  const playlist = `#EXTM3U\n#EXTINF:9,\nfile://${import.meta.dirname}/../feed/clips/aurora.mp4\n#EXT-X-ENDLIST\n`;
  assert.equal((await get((await upload("playlist.mp4", playlist)).thumb_url)).status, 404);
  // A text file isn't even offered an address.
  assert.equal((await upload("film.txt")).thumb_url, null);
});
