/*
 * Checks the architecture by reading the source text of app, host and cloud with patterns, without
 * running or parsing it. The tests share one list of files and the order of the rooms. Two of them
 * gather all offenders before they compare with an empty list, so one failure names every one.
 */
import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";

const root = path.dirname(import.meta.dirname);

/** From the ground up: a room imports only from rooms above its own in this list, types included. */
const rooms = [
  "formats",
  "toolkit",
  "platform",
  "base",
  "brand",
  "reporting",
  "addresses",
  "theme",
  "kit",
  "data",
  "settings",
  "tabs",
  "search",
  "backend",
  "account",
  "sync",
  "member",
  "feed",
  "player",
  "downloads",
  "drive",
  "sniffer",
  "home",
  "armor",
  "extensions",
  "analytics",
  "library",
  "browser",
  "app",
];
/** What the programs beside the app may use of it. */
const outside: Readonly<Record<string, readonly string[]>> = {
  host: ["formats", "toolkit", "platform"],
  cloud: ["formats", "toolkit", "platform"],
};
/**
 * Each must equal, letter for letter, the line that the test below builds from the two paths; a
 * match skips both of its checks.
 */
const exceptions = [
  // The one place where the host learns which workers the app has.
  "host/main.node.ts imports src/app/workers.node.ts",
  // The cloud draws pictures of films with the player's library.
  "cloud/drive/film-picture.node.ts imports host/media/libmpv.node.ts",
];

/** Whether a file may know another one, wherever the two lie. */
function mayImport(file: string, imported: string): boolean {
  const [top = "", room = ""] = file.split("/");
  const [importedTop = "", importedRoom = ""] = imported.split("/");
  // Host and cloud may use their own folder and the listed rooms, but not each other. The lookup
  // counts on the file list having no other top folder.
  if (top !== "src") return importedTop === top || (importedTop === "src" && outside[top]!.includes(importedRoom));
  // With feed at 17 and player at 18, player may import feed but not the reverse; equal places are
  // the same room. An unlisted folder would get -1 and be open to all, which the test of the
  // folders prevents.
  return importedTop === "src" && rooms.indexOf(importedRoom) <= rooms.indexOf(room);
}

function isLogic(file: string): boolean {
  // No further dot may stand in the name: "a.ts" and "a.injected.ts" are logic, "a.node.ts" and
  // "a.tsx" are not.
  return /^[^.]+(\.injected)?\.ts$/.test(path.basename(file));
}

function importsOf(file: string): string[] {
  const source = readFileSync(path.join(root, file), "utf8");
  // Static imports and re-exports, dynamic imports, and files named by URL, such as workers. Only
  // relative paths in double quotes count, so packages are left out.
  const targets = [
    ...source.matchAll(/^\s*(?:import|export)\s[^;]*?from\s*"(\.[^"]+)"/gm),
    ...source.matchAll(/\bimport\(\s*"(\.[^"]+)"\s*\)/g),
    ...source.matchAll(/new URL\(\s*"(\.[^"]+\.tsx?)",\s*import\.meta\.url\s*\)/g),
  ];
  // From "src/feed/a.ts", "../kit/b.ts" becomes "src/kit/b.ts", the form that the rules and
  // exceptions compare.
  return targets.map(([, target]) => path.join(path.dirname(file), target!));
}

const files = globSync("{src,host,cloud}/**/*.{ts,tsx}", { cwd: root }).filter((file) => !file.endsWith(".test.ts"));

test("every folder of the app has its place among the rooms", () => {
  const folders = new Set(files.filter((file) => file.startsWith("src/")).map((file) => file.split("/")[1]!));
  assert.deepEqual(
    [...folders].filter((folder) => !rooms.includes(folder)),
    [],
  );
});

test("rooms import only from below, and logic never from what draws or needs Node", () => {
  const wrong: string[] = [];
  for (const file of files) {
    const source = readFileSync(path.join(root, file), "utf8");
    const types = new Set(
      [...source.matchAll(/^\s*(?:import|export)\stype\s[^;]*?from\s*"(\.[^"]+)"/gm)].map(([, target]) =>
        path.join(path.dirname(file), target!),
      ),
    );
    for (const imported of importsOf(file)) {
      const line = `${file} imports ${imported}`;
      if (exceptions.includes(line)) continue;
      if (!mayImport(file, imported)) wrong.push(`${line} from a room above`);
      // Types are free of that: they are gone when the code runs.
      else if (isLogic(file) && !types.has(imported) && !isLogic(imported)) wrong.push(line);
    }
  }
  assert.deepEqual(wrong, []);
});

test("what web pages get as text stands alone: one function in its file, and nothing else but types", () => {
  const wrong: string[] = [];
  for (const file of files) {
    const source = readFileSync(path.join(root, file), "utf8");
    if (file.endsWith(".injected.ts")) {
      // Counts lines that begin with a small letter in the first column: indented code and closing
      // braces don't, but a second function or constant does.
      const statements = source.match(/^(?!import type|declare|(export )?(type|interface)\b)[a-z].*/gm) ?? [];
      if (statements.length !== 1 || !/^export function/.test(statements[0]!)) wrong.push(file);
      continue;
    }
    for (const [, name] of source.matchAll(/(?:addAgent\(\s*"\w+",|pageScript\(\w+,|\(\$\{(?=\w+\}\)\())\s*(\w+)/g)) {
      const origin = new RegExp(`^import {[^}]*\\b${name}\\b[^}]*} from "([^"]+)"`, "m").exec(source)?.[1];
      const isHere = new RegExp(`^(export |async )*function ${name}\\b`, "m").test(source);
      // A name that is neither declared nor imported here, such as a parameter, is passed over.
      if (isHere || (origin && !origin.endsWith(".injected.ts"))) wrong.push(`${name} in ${file}`);
    }
  }
  assert.deepEqual(wrong, []);
});
