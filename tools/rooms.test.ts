import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";

const root = path.dirname(import.meta.dirname);

/** From the ground up: a room imports only from its own or an earlier row. Rooms of one row may use each other. */
const rows = [
  ["src/formats"],
  ["src/toolkit"],
  ["src/platform"],
  ["src/base", "host"],
  ["src/theme"],
  ["src/kit"],
  ["src/data"],
  ["src/settings"],
  [
    ...["search", "backend", "home", "sniffer", "downloads", "player", "drive", "member"],
    ...["armor", "extensions", "analytics", "browser"],
  ].map((name) => `src/${name}`),
  ["src/app"],
];

function rowOf(file: string): number {
  return rows.findIndex((rooms) => rooms.some((room) => file.startsWith(`${room}/`)));
}

test("rooms import only from below, and logic never from what draws or needs Node", () => {
  const wrong: string[] = [];
  for (const file of globSync("{src,host}/**/*.{ts,tsx}", { cwd: root })) {
    if (file.endsWith(".test.ts")) continue;
    // Types are free: they are gone when the code runs.
    const imports = readFileSync(path.join(root, file), "utf8").matchAll(
      /^\s*(?:import|export)\s(?!type\b)[^;]*?from\s*"(\.[^"]+)"/gm,
    );
    for (const [, target] of imports) {
      const imported = path.join(path.dirname(file), target!);
      const hostAboveBase =
        file.startsWith("host/") && rowOf(imported) > rowOf("src/platform/") && !imported.startsWith("host/");
      const isLogic = /^[^.]+\.ts$/.test(path.basename(file));
      if (rowOf(imported) > rowOf(file) || hostAboveBase) wrong.push(`${file} imports ${imported} from a room above`);
      else if (isLogic && !/^[^.]+\.ts$/.test(path.basename(imported))) wrong.push(`${file} imports ${imported}`);
    }
  }
  assert.deepEqual(wrong, []);
});
