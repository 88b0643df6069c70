/*
 * Checks which zip archives `readPluginArchive` takes as a plugin, and by which rule it refuses
 * the others. Many cases start from a small valid archive made by `packZip`, in which `patched`
 * overwrites one number so that a record no longer agrees with the rest. A table pairs the
 * archives with the expected detail of the error, and one loop turns each row into a test. The
 * limit on the number of files has a test of its own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { packZip } from "../../platform/zip-archive.node.ts";
import { readPluginArchive } from "./plugin-archive.node.ts";

type Files = Parameters<typeof packZip>[0];

const manifest = { "manifest.json": '{"manifest_version": 3}' };
/**
 * `files` is spread last, so a case can replace the manifest by giving its own "manifest.json".
 */
const zip = (files: Files) => Buffer.from(packZip({ ...manifest, ...files }));

/** Changes bytes of the archive's last file: in the list of files, or in its own head. */
function patched(files: Files, place: "list" | "head" | "end", offset: number, value: number, size: 2 | 4 = 4): Buffer {
  const archive = zip(files);
  const signature = { list: "PK\x01\x02", head: "PK\x03\x04", end: "PK\x05\x06" }[place];
  // Searching backwards finds the last record of its kind. `offset` counts from the record's
  // signature: in the end record, 4 is the disk number, 8 and 10 are the two file counts, and 16
  // is where the list starts.
  archive.writeUIntLE(value, archive.lastIndexOf(signature, archive.length, "latin1") + offset, size);
  return archive;
}

/**
 * Sixteen letters: the cases that set the unpacked size to 15 and 17 miss the true size by one
 * each way.
 */
const a = { "a.txt": "aaaaaaaaaaaaaaaa" };

test("a plain archive is read, with what it tells the app about itself", () => {
  const files = { "_locales/zh_CN/messages.json": "{}", ".hidden": "", "icons/": "", "icons/a.png": "x" };
  const { pluginFile } = readPluginArchive(zip({ ...files, "ovplugin.json": '{"surfaces": []}' }));
  assert.deepEqual(pluginFile?.get("surfaces"), []);
  assert.equal(readPluginArchive(zip({})).pluginFile, null);
});

/**
 * Writing 0x0003_0003 at offset 8 sets both counts to 3 though the archive has two files, while a
 * 2-byte 1 there changes just the first count, so that the two differ. A list entry whose head
 * offset is 0 points at the manifest's head, where the name isn't "a.txt". 0xa1ff0000 puts the
 * Unix mode of a symbolic link in the upper half of the attributes.
 */
const cases: [what: string, archive: Buffer, expected: string][] = [
  ["short", Buffer.alloc(25), "too short"],
  ["behind something else", Buffer.concat([Buffer.from("x"), zip(a)]), "start"],
  ["with a comment", Buffer.concat([zip(a), Buffer.from("x")]), "eocd"],
  ["on two disks", patched(a, "end", 4, 1, 2), "multi disk"],
  ["that promises a comment", patched(a, "end", 20, 1, 2), "comment"],
  ["in the large format", patched(a, "end", 16, 0xffffffff), "zip64"],
  ["with two numbers of files", patched(a, "end", 8, 1, 2), "count"],
  ["whose list lies elsewhere", patched(a, "end", 16, 1), "central directory"],
  ["with fewer files than it says", patched(a, "end", 8, 0x0003_0003), "central entry"],
  ["with more files than it says", patched(a, "end", 8, 0x0001_0001), "central directory"],
  ["with letters that are read in several ways", zip({ "é.txt": "" }), "name ascii"],
  ["with an encrypted file", patched(a, "list", 8, 1, 2), "encrypted"],
  ["packed in another way", patched(a, "list", 10, 12, 2), "method"],
  ["packed in two ways", patched(a, "head", 8, 0, 2), "method"],
  ["with a link", patched(a, "list", 38, 0xa1ff0000), "symlink"],
  ["with a name twice", zip({ readme: "", README: "" }), "duplicate: README"],
  ["with a file in the list of files", patched(a, "list", 42, 0x7fffffff), "local header"],
  ["with another file in its place", patched(a, "list", 42, 1), "local header"],
  ["with data in the list of files", patched(a, "list", 20, 10_000), "local data"],
  ["with a second name", patched(a, "head", 30, 0x78787878), "local name"],
  ["with a file inside another one", patched(a, "list", 42, 0), "local name"],
  ["of 500 MB and more", patched(a, "list", 24, 500 * 1024 * 1024), "too large"],
  ["with a file larger than it says", patched(a, "list", 24, 15), "content: a.txt"],
  ["with a file smaller than it says", patched(a, "list", 24, 17), "content: a.txt"],
  ["with a damaged file", patched(a, "list", 16, 1), "content: a.txt"],
  ["with a folder that has content", zip({ "x/": "hello" }), "directory with content"],
  ["with a file that is a folder", zip({ Icons: "", "icons-b": "", "icons/a.png": "" }), "file and dir"],
  ["without a manifest", Buffer.from(packZip(a)), "no manifest"],
  ["with a manifest of another name", Buffer.from(packZip({ "Manifest.json": "{}" })), "manifest.json name"],
  ["with an old manifest", zip({ "manifest.json": '{"manifest_version": 3.0}' }), "manifest version"],
  ["with a key", zip({ "manifest.json": '{"manifest_version": 3, "key": null}' }), "manifest key"],
  [
    "with a name twice in its manifest",
    zip({ "manifest.json": '{"a": {"b": 1, "\\u0062": 2}}' }),
    "manifest.json json",
  ],
  ["with a large plugin file", zip({ "ovplugin.json": `"${"x".repeat(1024 * 1024 - 1)}"` }), "ovplugin.json too large"],
  ["with a list for a plugin file", zip({ "ovplugin.json": "[]" }), "ovplugin.json object"],
  ...["/x", "a//b", "a/./b", "../b", "dir./x", "x ", "CON.json", "a/nul", "c:x", "a\\b", "a~1"].map(
    (name) => [`with the name "${name}"`, zip({ [name]: "" }), `name: ${name}`] as [string, Buffer, string],
  ),
];
for (const [what, archive, expected] of cases) {
  test(`an archive ${what}`, () => {
    // The whole message is compared, so a case fails too when another rule refuses the archive
    // first.
    assert.throws(() => readPluginArchive(archive), { message: `PluginRejected(PKG_FORMAT_INVALID ${expected})` });
  });
}

test("ten thousand files are the most", () => {
  const named = (count: number) => Object.fromEntries(Array.from({ length: count }, (_, i) => [`${i}`, ""]));
  // The manifest counts as well: 9,999 names make 10,000 entries, which pass, and 10,000 names
  // make 10,001.
  readPluginArchive(zip(named(9_999)));
  assert.throws(() => readPluginArchive(zip(named(10_000))), /too many entries/);
});
