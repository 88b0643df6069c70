/*
 * Offers the extension packages in one folder: a JSON list with versions and hashes, and the files
 * themselves. The list is put together from the folder at every request, but reading and hashing a
 * package goes through a map of promises that requests share. Both routes accept only names of 32
 * letters from a to p with a known ending.
 */
import { createHash } from "node:crypto";
import { readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { listZip } from "../src/platform/zip-archive.node.ts";
import { debugPrint, errorText } from "../src/toolkit/error-reporter.ts";
import { CloudError } from "./cloud-error.ts";
import { sendFile } from "./send-file.node.ts";
import type { Subject } from "./subject.node.ts";

interface PublishedVersion {
  readonly version: string;
  readonly sha256: string;
}

const contentTypes: Readonly<Record<string, string>> = {
  crx: "application/x-chrome-extension",
  "ticket.json": "application/json",
};

/**
 * Newer versions of the app's plugins. To publish one, put its package into the folder "plugins" as ID.crx, beside its
 * ticket as ID.ticket.json.
 */
export const pluginUpdates: Subject = ({ folder, mediaAddress }) => {
  const place = folder("plugins");
  const versions = new Map<string, Promise<PublishedVersion | null>>();

  /** Packages are large, and anybody may ask: each is read once. */
  async function versionOf(file: string): Promise<PublishedVersion | null> {
    const { size, mtimeMs } = await stat(file);
    // A replaced package has another size or time, so it gets a new key and is read again.
    const state = `${file} ${size} ${mtimeMs}`;
    const known = versions.get(state) ?? readVersion(file);
    // The promise is stored before its result is awaited, so requests at the same moment share one
    // read. A null is kept too: a broken package isn't tried again until its file changes.
    versions.set(state, known);
    return known;
  }

  return {
    "GET /media/plugins/updates.json": async () => {
      const names = new Set(await readdir(place));
      const ids = [...names].flatMap((name) => /^([a-p]{32})\.crx$/.exec(name)?.[1] ?? []);
      // Without its ticket a package isn't listed yet.
      const entries = ids
        .filter((id) => names.has(`${id}.ticket.json`))
        .map(async (id) => {
          const version = await versionOf(path.join(place, `${id}.crx`));
          const address = (ending: string) => mediaAddress(`/media/plugins/${id}.${ending}`);
          return version && { id, ...version, crx: address("crx"), ticket: address("ticket.json") };
        });
      return { format: 1, plugins: (await Promise.all(entries)).filter((entry) => entry !== null) };
    },
    "GET /media/plugins/:file": (request) => {
      const [name = "", ending = ""] = /^[a-p]{32}\.(crx|ticket\.json)$/.exec(request.params.file!) ?? [];
      if (name === "") throw new CloudError("not_found");
      return sendFile(request, { path: path.join(place, name), type: contentTypes[ending]! });
    },
  };
};

/** Null for a package that can't be read: the others are still offered. */
async function readVersion(file: string): Promise<PublishedVersion | null> {
  try {
    const crx = await readFile(file);
    // A CRX file has 12 fixed bytes, the last four of them the length of the header that follows;
    // then comes the ZIP archive. With a header of 600 bytes it starts at byte 612.
    const archive = crx.subarray(12 + crx.readUInt32LE(8));
    // Without a manifest this throws, and the package counts as unreadable.
    const manifest = listZip(archive).find(([name]) => name === "manifest.json")![1];
    const { version } = JSON.parse(manifest.read().toString()) as { version: string };
    // The hash covers the whole file as it is downloaded, header included.
    return { version, sha256: createHash("sha256").update(crx).digest("hex") };
  } catch (error) {
    debugPrint(`no package of a plugin: ${file}: ${errorText(error)}`);
    return null;
  }
}
