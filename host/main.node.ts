import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { NodeFiles } from "../src/platform/files.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { NodeSecureStore } from "../src/platform/secure-store.node.ts";
import { readHostSettings } from "./host-settings.node.ts";
import { PageServer } from "./page-server.node.ts";
import type { HostPart } from "./page-session.node.ts";
import { PageSessions } from "./page-sessions.node.ts";
import { PlatformServices } from "./platform-services.node.ts";

const settings = readHostSettings(process.env);
const directories = {
  support: path.join(settings.dataFolder, "support"),
  documents: path.join(settings.dataFolder, "documents"),
  temporary: path.join(settings.dataFolder, "temporary"),
};
await mkdir(settings.dataFolder, { recursive: true, mode: 0o700 });

const secureStore = new NodeSecureStore({
  files: new NodeFiles(),
  directory: path.join(settings.dataFolder, "secure"),
  keyFile: path.join(settings.keyFolder, "secure-store.key"),
});
const parts: HostPart[] = [new PlatformServices({ directories, http: new NodeHttpClient(), secureStore })];
const enginePath = path.join(import.meta.dirname, "engine", "page-engine.node.ts");
if (existsSync(enginePath)) {
  const { PageEngine } = await import(enginePath);
  parts.push(await PageEngine.start({ profile: settings.engineProfile, temporary: directories.temporary }));
} else console.log("The page engine isn't there yet: web pages stay empty.");

const sessions = new PageSessions(parts, directories);
const server = await PageServer.start({
  port: settings.port,
  sessions,
  pictureFolders: Object.values(directories),
});
console.log(`Nimbrel is open at ${server.address}`);

let ending = false;
async function end(): Promise<void> {
  if (ending) return;
  ending = true;
  await sessions.stop();
  await server.stop();
  for (const part of parts) await part.stop?.();
  process.exit(0);
}
process.on("SIGINT", end);
process.on("SIGTERM", end);
