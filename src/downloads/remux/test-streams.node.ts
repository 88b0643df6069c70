import { execFile } from "node:child_process";
import { promisify } from "node:util";

const run = promisify(execFile);

/** Four seconds of moving pictures and of a tone, as ffmpeg's inputs. */
export const testPictures = ["-f", "lavfi", "-i", "testsrc2=s=160x90:r=30"];
export const testTone = ["-f", "lavfi", "-i", "sine=f=440:b=4:r=48000"];
/** H.264 with pictures that refer to later ones, and AAC. */
export const usualCodecs = ["-c:v", "libx264", "-preset", "veryfast", "-bf", "3", "-g", "30", "-c:a", "aac"];

/** Makes a test's streams; the app itself has no use for it. */
export async function ffmpeg(...options: string[]): Promise<void> {
  await run("ffmpeg", ["-v", "error", "-y", ...options]);
}

export interface MediaFacts {
  /** What a player finds wrong. */
  readonly complaints: string;
  /** When each frame is shown, in milliseconds, and a hash of what is then seen or heard. */
  readonly pictures: readonly string[];
  readonly sound: readonly string[];
}

/** Plays a file from its beginning to its end. */
export async function playToEnd(file: string): Promise<MediaFacts> {
  const decode = async (without: "-an" | "-vn") => {
    const options = ["-v", "warning", "-i", file, without, "-f", "framemd5", "-"];
    const { stdout, stderr } = await run("ffmpeg", options, { maxBuffer: 2 ** 26 }).catch(() => ({
      stdout: "",
      stderr: "",
    }));
    const base = Number(/#tb 0: 1\/(\d+)/.exec(stdout)?.[1]);
    const frames = stdout.split("\n").filter((line) => /^0,/.test(line));
    const facts = frames.map((line) => {
      const [, , shownAt, , , hash] = line.split(",");
      return `${Math.round((Number(shownAt) * 1000) / base)} ${hash!.trim()}`;
    });
    return { facts, stderr };
  };
  const [pictures, sound] = await Promise.all([decode("-an"), decode("-vn")]);
  return { complaints: pictures.stderr + sound.stderr, pictures: pictures.facts, sound: sound.facts };
}
