/*
 * Runs `NodeFiles` against the real file system and compares what it answers with what is left on
 * the disk. Each test works in a temporary folder of its own, so their paths never meet, although
 * the queue of changes is shared by the whole thread. Several tests start calls without waiting
 * between them, because the order of the calls is what decides the result. Others use the
 * synchronous functions of Node to set up states that `NodeFiles` wouldn't create itself, such as
 * links and a half-finished move. Pipes and `/dev/full` tie the tests to a Unix-like system that
 * has them.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { NodeFiles } from "./files.node.ts";

function makeFolder(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), "nimbrel-files-"));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

test("a file whose writer is killed is whole, old or new", async (t) => {
  const folder = makeFolder(t);
  const endlessWriter = fileURLToPath(new URL("./endless-writer.node.ts", import.meta.url));
  // Each delay gets its own file, so the writers running side by side don't share a ".tmp"
  // sibling.
  async function killAfter(ms: number) {
    const file = join(folder, `after-${ms}`);
    const writer = spawn(process.execPath, [endlessWriter, file]);
    // The delay counts from the first output, so the time the process takes to start doesn't use
    // it up.
    await once(writer.stdout, "data");
    await setTimeout(ms);
    writer.kill("SIGKILL");
    await once(writer, "exit");
    const content = readFileSync(file);
    assert.equal(content.length, 3_000_000);
    // A whole version repeats a single byte, so comparing with a buffer full of the first byte
    // finds any mixture.
    assert.ok(content.equals(Buffer.alloc(content.length, content[0])), "the file mixes two versions");
  }
  await Promise.all([0, 3, 7, 12, 18, 25, 33, 42].map(killAfter));
});

test("changes of one path happen in the order in which they were asked for", async (t) => {
  const folder = makeFolder(t);
  const file = join(folder, "a", "notes");
  const [first, second] = [new NodeFiles(), new NodeFiles()];
  // Nothing is awaited in between: each call joins the queue at once, in the order of this list.
  // The rename of "a" waits for the four changes inside it, and the last write waits for the
  // rename, then creates "a" again.
  await Promise.all([
    first.writeAtomic(file, "x".repeat(1_000_000)),
    second.writeAtomic(file, "short "),
    first.appendDurable(file, "and "),
    second.appendDurable(file, "sweet"),
    first.rename(join(folder, "a"), join(folder, "b")),
    second.writeAtomic(file, "new"),
  ]);
  assert.equal(await first.readText(join(folder, "b", "notes")), "short and sweet");
  assert.equal(await first.readText(file), "new");

  void first.writeAtomic(file, "late");
  // The folder contains the file still being written, so its removal has to wait; otherwise the
  // write could bring "a" back.
  void second.remove(join(folder, "a"));
  await NodeFiles.settled();
  assert.equal(await first.info(join(folder, "a")), null);
});

test("a file that is too long loses whole lines, and nothing that is on its way to it", async (t) => {
  const file = join(makeFolder(t), "lines");
  const files = new NodeFiles();
  // The text has 9 bytes, since "ä" takes two. With 5, reading starts one byte early, at the line
  // feed at offset 3, so "bb" is known to be a whole line and stays. With 4, reading starts inside
  // what must go, and "bb" is dropped.
  const lengths: [maxBytes: number, left: string][] = [
    [9, "äa\nbb\nc\n"],
    [8, "bb\nc\n"],
    [5, "bb\nc\n"],
    [4, "c\n"],
    [1, ""],
  ];
  for (const [maxBytes, left] of lengths) {
    void files.writeAtomic(file, "äa\nbb\nc\n");
    void files.keepLastLines(file, maxBytes);
    await files.append(file, "new\n");
    assert.equal(await files.readText(file), `${left}new\n`);
  }
});

test("ranges, times and lists tell what is there", async (t) => {
  const folder = makeFolder(t);
  const files = new NodeFiles();
  await files.writeAtomic(join(folder, "digits"), "0123456789");
  await files.createDirectory(join(folder, "sub"));
  // `list` looks at the link itself, so it appears as "other" even though its target doesn't
  // exist.
  symlinkSync("nowhere", join(folder, "link"));
  const range = async (start: number, length: number) =>
    new TextDecoder().decode(await files.readRange(join(folder, "digits"), start, length));
  // The size is 10: from 8 on only 2 bytes are left, and from 50 on the negative rest becomes 0.
  assert.deepEqual(
    [await range(2, 3), await range(8, 100), await range(10, 1), await range(50, 1)],
    ["234", "89", "", ""],
  );
  await files.setModified(join(folder, "digits"), 1_700_000_000_123);
  const found = (await files.list(folder)).map(({ name, kind }) => [name, kind]).sort();
  assert.deepEqual(found, [
    ["digits", "file"],
    ["link", "other"],
    ["sub", "directory"],
  ]);
  assert.deepEqual(await files.info(join(folder, "digits")), { kind: "file", size: 10, modified: 1_700_000_000_123 });
  assert.ok((await files.freeBytes(folder)) > 0);
});

test("a file gets a name only when that is free, also when it was interrupted halfway", async (t) => {
  const folder = makeFolder(t);
  const files = new NodeFiles();
  const [part, film, other] = [join(folder, "film.part"), join(folder, "film.mp4"), join(folder, "other.mp4")];
  writeFileSync(part, "film");
  writeFileSync(other, "other");
  assert.equal(await files.renameUnlessTaken(part, other), false);
  assert.equal(await files.readText(other), "other");
  // A second hard link is the state between the two steps of the move: both names lead to the same
  // inode, so only the old one is removed.
  linkSync(part, film);
  assert.equal(await files.renameUnlessTaken(part, film), true);
  assert.deepEqual([await files.readText(film), await files.info(part)], ["film", null]);
});

test("everybody who reserves a name gets one of their own", async (t) => {
  const folder = makeFolder(t);
  const files = new NodeFiles();
  // Sorting puts the plain name last, because a space comes before a dot.
  const paths = await Promise.all(Array.from({ length: 4 }, () => files.reserve(folder, "film.part.mp4")));
  const names = ["film.part (1).mp4", "film.part (2).mp4", "film.part (3).mp4", "film.part.mp4"];
  assert.deepEqual(
    paths.sort(),
    names.map((name) => join(folder, name)),
  );
  // `reserve` throws this error before it has a promise; the async function turns it into a
  // rejection.
  await assert.rejects(async () => files.reserve(folder, "../film.mp4"), { code: "denied" });
});

test("failures are told apart, and a failed write leaves the old file and no rest", async (t) => {
  const folder = makeFolder(t);
  const files = new NodeFiles();
  const missing = join(folder, "missing");
  await assert.rejects(files.read(missing), { name: "PlatformCallError", code: "notFound" });
  await assert.rejects(files.list(missing), { code: "notFound" });
  assert.deepEqual(
    [await files.readText(missing), await files.info(missing), await files.remove(missing)],
    [null, null, false],
  );
  await files.writeAtomic(join(folder, "full", "file"), "");
  // The temporary file is written, but can't be moved over a folder; the listing below shows that
  // it was removed.
  await assert.rejects(files.writeAtomic(join(folder, "full"), "text"), { code: "failed" });
  assert.deepEqual(readdirSync(folder), ["full"]);
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  // Opening the pipe would wait for ever, since nothing opens its other end.
  await assert.rejects(files.read(pipe), { code: "failed" });
  await assert.rejects(files.append(pipe, "text"), { code: "failed" });
  // A device that is always full.
  await assert.rejects(files.appendDurable("/dev/full", "text"), { code: "noSpace" });
});

test("nothing leads out of the given folders", async (t) => {
  const folder = makeFolder(t);
  const root = join(folder, "app");
  mkdirSync(root);
  writeFileSync(join(folder, "secret"), "secret");
  symlinkSync(folder, join(root, "up"));
  symlinkSync(join(folder, "new"), join(root, "dangling"));
  const files = new NodeFiles({ roots: [root] });
  await files.writeAtomic(join(root, "new", "file"), "mine");
  assert.equal(await files.readText(join(root, "new", "..", "new", "file")), "mine");
  // The first path is a template because `join` would resolve the "..". The third only shares its
  // beginning with the root, and the fourth is refused for being relative.
  const outside = [`${root}/../secret`, join(root, "up", "secret"), `${root}-other`, "app/new/file", "/etc/passwd"];
  for (const file of outside) {
    await assert.rejects(files.readText(file), { code: "denied" }, file);
    // The source is allowed, so the refusal must come from the check of the target.
    await assert.rejects(files.rename(join(root, "new", "file"), file), { code: "denied" }, file);
  }
  await assert.rejects(files.appendDurable(join(root, "dangling"), "text"), { code: "denied" });
  // "new" would be here if the append had followed the dangling link.
  assert.deepEqual(readdirSync(folder).sort(), ["app", "secret"]);
});
