/**
 * Packs the plugins that ship with the app from their sources, and signs them:
 *
 *     NIMBREL_PLUGIN_KEYS=FOLDER node_modules/.bin/node tools/pack-plugins.node.ts
 *
 * The folder holds the private keys, which never come into the project; by default it is ~/.config/nimbrel/plugin-keys.
 * Without them nothing is packed, unless `--new-keys` has it make those that are missing. What new keys sign is another
 * plugin in the eyes of installed apps: the brand pack then trusts the new keys and withdraws the old plugin, and
 * installed apps delete that with its data.
 */
import { createPrivateKey, generateKeyPairSync, type KeyObject } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { anchorKeyOf, packPlugin } from "../src/extensions/packages/pack-plugin.node.ts";
import { keyIdOf } from "../src/extensions/packages/plugin-verifier.node.ts";
import { packedPlugins, pluginSources, readSources } from "./plugin-sources.ts";

interface BrandPlugins {
  readonly plugins: readonly { readonly id: string; readonly crx_id: string }[];
  readonly plugin_trust: readonly object[];
  readonly plugins_retired: readonly string[];
}

const keyFolder = path.resolve(
  process.env.NIMBREL_PLUGIN_KEYS ||
    path.join(process.env.XDG_CONFIG_HOME || path.join(homedir(), ".config"), "nimbrel", "plugin-keys"),
);
const brandFolder = path.resolve(import.meta.dirname, "..", "assets", "brand");

const makesKeys = process.argv.includes("--new-keys");
const missing = ["tickets", ...Object.keys(pluginSources)].filter((name) => !existsSync(keyFile(name)));
if (missing.length > 0 && !makesKeys) {
  console.error(`Nothing was packed: these private keys are missing.

${missing.map((name) => `    ${keyFile(name)}`).join("\n")}

The setting NIMBREL_PLUGIN_KEYS names the folder where they are. If nobody has them any more, --new-keys makes others;
installed apps then delete the old plugin with its data.`);
  process.exit(1);
}

const tickets = keyNamed("tickets", () => generateKeyPairSync("ed25519").privateKey);
const packed: { id: string; crx_id: string }[] = [];
mkdirSync(packedPlugins, { recursive: true });
for (const [name, folder] of Object.entries(pluginSources)) {
  const key = keyNamed(name, () => generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey);
  const { crxId, crx, ticket } = packPlugin(await readSources(folder), { package: key, tickets });
  writeFileSync(path.join(packedPlugins, `${name}.crx`), crx);
  writeFileSync(path.join(packedPlugins, `${name}.ticket.json`), ticket);
  packed.push({ id: name, crx_id: crxId });
  console.log(`${name}: ${crxId}, ${crx.length} bytes`);
}
nameInBrand();

function keyNamed(name: string, create: () => KeyObject): KeyObject {
  const file = keyFile(name);
  if (!existsSync(file)) {
    mkdirSync(keyFolder, { recursive: true, mode: 0o700 });
    writeFileSync(file, create().export({ format: "pem", type: "pkcs8" }), { mode: 0o600 });
    console.log(`${file} is new: keep it, since only its owner can make newer versions`);
  }
  return createPrivateKey(readFileSync(file));
}

function keyFile(name: string): string {
  return path.join(keyFolder, `${name}.pem`);
}

/** Names the plugins and the keys to trust in the brand pack, and in the source that this is made of. */
function nameInBrand(): void {
  const source = path.join(brandFolder, "source", "brand.json");
  let text = readFileSync(source, "utf8");
  const old = JSON.parse(text) as BrandPlugins;
  const publicKey = anchorKeyOf(tickets);
  const anchor = { key_id: keyIdOf(publicKey), public_key: Buffer.from(publicKey).toString("base64") };
  const ids = packed.map(({ crx_id }) => crx_id);
  const known = new Set([...old.plugins_retired, ...old.plugins.map(({ crx_id }) => crx_id)]);
  const changed: BrandPlugins = {
    plugins: packed,
    plugin_trust: [{ ...anchor, environments: ["production"] }],
    plugins_retired: [...known].filter((id) => !ids.includes(id)),
  };
  for (const [name, value] of Object.entries(changed)) {
    // Each stands on a line of its own; the rest of the file stays as it was written.
    const line = JSON.stringify(value, null, 1)
      .replace(/\n */g, " ")
      .replace(/(?<=\[) | (?=\])/g, "");
    text = text.replace(new RegExp(`^( *"${name}": ).*?(,?)$`, "m"), (_, start, end) => start + line + end);
  }
  writeFileSync(source, text);
  const made = path.join(brandFolder, "brand.json");
  writeFileSync(made, `${JSON.stringify({ ...JSON.parse(readFileSync(made, "utf8")), ...changed })}\n`);
}
