/*
 * Holds the plugin packages and the brand pack in the project against what they are made from. For
 * each plugin it unpacks the .crx, compares it with the source folder, and then has the brand's
 * own verifier check package and ticket. The last test compares the brand pack with its source.
 * Nothing is packed or written here, so a failure asks for a new run of the packing tool.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { test } from "node:test";
import { parseBrandPack } from "../src/brand/brand-pack-reader.ts";
import { readCrx3 } from "../src/extensions/packages/crx-package.node.ts";
import { pluginBrandOf } from "../src/extensions/packages/plugin-brand.ts";
import { BrandPluginVerifier } from "../src/extensions/plugins/brand-plugin-verifier.node.ts";
import { readZip } from "../src/platform/zip-archive.node.ts";
import { packedPlugins, pluginSources, readSources } from "./plugin-sources.ts";

const advice =
  "pack it again, with the private keys of the last time: " +
  "NIMBREL_PLUGIN_KEYS=FOLDER node_modules/.bin/node tools/pack-plugins.node.ts";

for (const [name, folder] of Object.entries(pluginSources)) {
  test(`the package of ${name} has the files of its sources, and the brand trusts it`, async () => {
    const read = (ending: string) => readFile(path.join(packedPlugins, `${name}.${ending}`));
    const [crx, ticket] = await Promise.all([read("crx"), read("ticket.json")]);
    const packed = [...readZip(readCrx3(crx).archive)].map(([file, content]) => [file, content.read().toString()]);
    const sources = Object.entries(await readSources(folder)).map(([file, bytes]) => [
      file,
      Buffer.from(bytes).toString(),
    ]);
    // As lists of pairs, names, contents and order must all agree: a file that was added, removed
    // or renamed fails like a changed one.
    assert.deepEqual(packed, sources, `${name} has changed; ${advice}`);
    const brand = parseBrandPack(await readFile(path.join(packedPlugins, "..", "brand", "brand.json"), "utf8"));
    const verifier = new BrandPluginVerifier(pluginBrandOf(brand));
    assert.doesNotThrow(() => verifier.verify(crx, ticket), `the brand pack doesn't trust ${name}; ${advice}`);
  });
}

test("the brand pack says what its source does, or the next one to draw its pictures would take something back", async () => {
  const brand = path.join(packedPlugins, "..", "brand");
  const read = async (name: string) => JSON.parse(await readFile(path.join(brand, name), "utf8"));
  // Only the logo may set the two apart; any other key that just one of them has fails.
  const { logo: _, ...pack } = await read("brand.json");
  assert.deepEqual(pack, await read("source/brand.json"));
});
