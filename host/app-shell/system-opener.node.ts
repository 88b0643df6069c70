import { type ChildProcess, spawn } from "node:child_process";
import { constants } from "node:fs";
import { mkdir, open, realpath } from "node:fs/promises";
import path from "node:path";
import { isInside } from "../../src/platform/is-inside.node.ts";

/** Endings of files that other programs only show. A file with another ending might be run when it is opened. */
const OPENABLE = new Set(
  [
    "pdf epub mobi djvu txt md csv json xml log rtf html htm mhtml",
    "doc docx xls xlsx ppt pptx odt ods odp pages numbers key",
    "png jpg jpeg gif webp avif bmp ico tif tiff heic heif svg",
    "mp3 m4a aac ogg oga opus flac wav wma mp4 m4v mkv webm mov avi mpg mpeg ts 3gp flv wmv srt vtt ass",
    "zip rar 7z tar gz tgz bz2 xz zst",
  ].flatMap((line) => line.split(" ")),
);

/** How programs and desktop starters begin, whatever their file names say. */
const PROGRAM = /^(?:\x7fELF|MZ|#!|\xfe\xed\xfa|\xcf\xfa\xed\xfe|\xca\xfe\xba\xbe)|^\s*\[Desktop Entry\]/m;

/**
 * Shows a finished download in the system's program for it. False when there is none, or when the file might be a
 * program.
 */
export async function openDownloadedFile(downloads: string, file: string): Promise<boolean> {
  const [folder, real] = await Promise.all([downloads, file].map((name) => realpath(name).catch(() => "")));
  if (!folder || !real || !isInside(folder, real) || !OPENABLE.has(path.extname(real).slice(1).toLowerCase())) {
    return false;
  }
  await using content = await open(real, constants.O_RDONLY | constants.O_NONBLOCK);
  if (!(await content.stat()).isFile()) return false;
  const { buffer, bytesRead } = await content.read(Buffer.alloc(4096), 0, 4096, 0);
  if (PROGRAM.test(buffer.toString("latin1", 0, bytesRead))) return false;
  return openWithSystem(real);
}

export async function openFolder(folder: string): Promise<boolean> {
  await mkdir(folder, { recursive: true });
  return openWithSystem(folder);
}

/** Starts a mail with this text. Desktops have no sheet for sharing as phones do, but all can write a mail. */
export function writeMail(text: string, subject: string): Promise<boolean> {
  return openWithSystem(`mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(text)}`);
}

export async function openNetworkSettings(): Promise<void> {
  if (!hasDisplay()) return;
  const programs = [
    ["gnome-control-center", "network"],
    ["systemsettings", "kcm_networkmanagement"],
    ["nm-connection-editor"],
  ];
  for (const [program, ...args] of programs) if (await started(program!, args)) return;
}

/** Whether this machine shows windows. */
export function hasDisplay(environment: NodeJS.ProcessEnv = process.env): boolean {
  return process.platform === "darwin" || Boolean(environment.DISPLAY || environment.WAYLAND_DISPLAY);
}

function openWithSystem(target: string): Promise<boolean> {
  if (!hasDisplay()) return Promise.resolve(false);
  return started(process.platform === "darwin" ? "open" : "xdg-open", [target]);
}

/** Starts a program without a shell; false when it isn't there or gives up at once. */
function started(program: string, args: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const child: ChildProcess = spawn(program, args, { stdio: "ignore", detached: true });
    child.unref();
    child.once("error", () => resolve(false));
    child.once("exit", (code) => resolve(code === 0));
    // Some openers stay as long as the program that they have started.
    setTimeout(() => resolve(true), 2_000).unref();
  });
}
