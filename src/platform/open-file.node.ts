import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";

const { O_RDONLY, O_WRONLY, O_CREAT, O_TRUNC, O_APPEND, O_NONBLOCK } = constants;
const flags = { r: O_RDONLY, w: O_WRONLY | O_CREAT | O_TRUNC, a: O_WRONLY | O_CREAT | O_APPEND };

/**
 * Opens a file, but fails for a named pipe: opening one would block one of the few threads for files until another
 * program opened the other end, and the process couldn't end in the meantime.
 */
export async function openFile(file: string, mode: keyof typeof flags = "r"): Promise<FileHandle> {
  const handle = await open(file, flags[mode] | O_NONBLOCK);
  try {
    if ((await handle.stat()).isFIFO()) throw new Error(`a named pipe: ${file}`);
    return handle;
  } catch (error) {
    await handle.close();
    throw error;
  }
}
