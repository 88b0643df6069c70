import path from "node:path";

/** The path of a socket in a folder. `setting` is the environment variable by which a person can choose another folder. */
export function socketPathIn(folder: string, name: string, setting: string): string {
  const socketPath = path.join(folder, name);
  // A limit of the system; a longer path would be cut short without a word.
  if (Buffer.byteLength(socketPath) <= 103) return socketPath;
  throw new Error(`The path ${folder} is too long. Please name a shorter one in the setting ${setting}.`);
}
