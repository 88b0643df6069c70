// Runs on whatever Node the machine has: only what Node 20 knows, and no package.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync, statSync, utimesSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";

export const root = path.dirname(path.dirname(fileURLToPath(import.meta.url)));
const marker = path.join(root, "node_modules", ".package-lock.json");
export const nodePath = path.join(root, "node_modules", ".bin", "node");

/** For what runs on the project's own Node: with modules that are compiled already it starts in half the time. */
export function programEnvironment() {
  const compiled = path.join(root, "node_modules", ".cache", "compiled");
  return {
    NODE_COMPILE_CACHE: compiled,
    // The system would set memory apart for each of the host's many threads, and get it back from none.
    MALLOC_ARENA_MAX: "4",
    ...process.env,
    NIMBREL_CHROMIUM: findChromium() ?? "",
  };
}

/** Installs the packages when they are missing or older than the lock file. */
export function installPackages() {
  const lock = path.join(root, "package-lock.json");
  if (existsSync(nodePath) && existsSync(marker) && statSync(marker).mtimeMs >= statSync(lock).mtimeMs) return;
  const [major, minor] = process.versions.node.split(".").map(Number);
  if (major < 20 || major === 21 || (major === 20 && minor < 19) || (major === 22 && minor < 12)) {
    console.log(`Nimbrel needs Node 20.19, 22.12 or newer, and this is ${process.version}.`);
    process.exit(1);
  }
  console.log("Installing packages …");
  // All are needed, whatever npm is told to leave out elsewhere.
  const all = ["--include=dev", "--include=optional", "--ignore-scripts=false"];
  run("npm", ["ci", "--no-audit", "--no-fund", ...all]);
  utimesSync(marker, new Date(), new Date());
}

/**
 * Finds the programs of the machine that the app uses, and those of its tests; as root on a Debian machine they are
 * installed. Without Chromium nothing works, without the others only what needs them.
 */
export function installPrograms({ forTests = false } = {}) {
  const missing = [];
  if (!findChromium()) missing.push("chromium");
  if (!knowsLanguage()) missing.push("chromium-l10n");
  if (!hasFontFor("zh")) missing.push("fonts-noto-cjk");
  if (!hasFontFor("und-zsye")) missing.push("fonts-noto-color-emoji");
  if (!answers("/sbin/ldconfig", ["-p"]).includes("libmpv.so.2")) missing.push("libmpv2");
  if (forTests && !answers("ffmpeg", ["-version"])) missing.push("ffmpeg");
  if (missing.length === 0) return;
  if (missing[0] === "chromium" && systemIs(/^ID="?ubuntu/m)) {
    console.log("Missing on this machine: chromium. Ubuntu only has it as a snap, which can't use the app's folders.");
    console.log("Please install one that is no snap. Its place can be named in the setting NIMBREL_CHROMIUM.");
    process.exit(1);
  }
  const command = `apt-get install -y --no-install-recommends ${missing.join(" ")}`;
  const isDebian = systemIs(/^ID(_LIKE)?=.*(debian|ubuntu)/m);
  if (process.getuid?.() !== 0 || !isDebian) {
    const how = isDebian ? `run: sudo ${command}` : `install them with your system's package manager`;
    console.log(`Missing on this machine: ${missing.join(", ")}. Please ${how}`);
    if (missing.includes("chromium")) {
      console.log("A Chromium elsewhere can be named in the setting NIMBREL_CHROMIUM.");
      process.exit(1);
    }
    return;
  }
  console.log(`Installing ${missing.join(", ")} …`);
  // Without a network, what is there must still start.
  const isNeeded = missing.includes("chromium");
  run("apt-get", ["update", "-q"], { isNeeded });
  run("apt-get", command.split(" ").slice(1), { isNeeded, env: { DEBIAN_FRONTEND: "noninteractive" } });
}

/** Another build may run meanwhile, for a second start or at every save. */
export const buildOptions = ["build", "--logLevel", "warn", "--bypass-lock"];

/** Builds the app's page when a source is newer than the last build, or when that had other settings. */
export function buildPage() {
  const made = ["index.html", "vite.config.ts", "tools/page-archives.ts", "package-lock.json", "src", "assets"];
  const sources = made.map((name) => path.join(root, name));
  const { begunAt, settings } = lastBuild();
  const hasTheseSettings = Object.entries(settings).every(([name, value]) => value === (process.env[name] ?? ""));
  if (hasTheseSettings && sources.every((source) => newestChange(source) < begunAt)) return;
  console.log("Building the app …");
  run(nodePath, [path.join(root, "node_modules", ".bin", "vite"), ...buildOptions]);
}

/** What `vite.config.ts` has written of it. */
function lastBuild() {
  try {
    return JSON.parse(readFileSync(path.join(root, "dist", "build.json"), "utf8"));
  } catch {
    return { begunAt: 0, settings: {} };
  }
}

function newestChange(source) {
  if (!existsSync(source)) return 0;
  const info = statSync(source);
  if (!info.isDirectory()) return info.mtimeMs;
  // A folder's own time tells of files that are gone.
  return Math.max(info.mtimeMs, ...readdirSync(source).map((name) => newestChange(path.join(source, name))));
}

export function findChromium() {
  if (process.env.NIMBREL_CHROMIUM) return process.env.NIMBREL_CHROMIUM;
  const folders = (process.env.PATH ?? "").split(path.delimiter);
  for (const name of ["chromium", "chromium-browser"]) {
    const found = folders.map((folder) => path.join(folder, name)).find((file) => existsSync(file) && !isSnap(file));
    if (found) return found;
  }
  return null;
}

/** A snap may not use hidden folders, such as the app's. Ubuntu's package is only a script that runs one. */
function isSnap(file) {
  return (
    file.startsWith("/snap/") || (statSync(file).size < 10_000 && readFileSync(file, "utf8").includes("/snap/bin/"))
  );
}

/** Runs a command in the project's folder and ends this process with it when it fails, unless it isn't needed. */
function run(command, args, { env = {}, isNeeded = true } = {}) {
  const result = spawnSync(command, args, { cwd: root, stdio: "inherit", env: { ...process.env, ...env } });
  if (result.error) console.error(`${command}: ${result.error.message}`);
  if (result.status !== 0 && isNeeded) process.exit(result.status ?? 1);
}

/** Debian's Chromium speaks American English alone: a web page's fields would have the month before the day. */
function knowsLanguage() {
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  const isDebians = [null, "/usr/bin/chromium"].includes(findChromium()) && systemIs(/^ID="?debian/m);
  return !isDebians || /^(en-US|und)/.test(locale) || existsSync("/usr/lib/chromium/locales/de.pak");
}

/** A language by its code, "und-zsye" for emoji. */
function hasFontFor(language) {
  return answers("fc-list", [`:lang=${language}`, "family"]) !== "";
}

/** What a program of the machine prints; "" when it fails or isn't there. */
function answers(program, args) {
  const { status, stdout } = spawnSync(program, args, { encoding: "utf8" });
  return status === 0 ? stdout.trim() : "";
}

/** Whether the system describes itself like this. */
function systemIs(pattern) {
  try {
    return pattern.test(readFileSync("/etc/os-release", "utf8"));
  } catch {
    return false;
  }
}
