import type { Files } from "./files.ts";
import { LongWrites } from "./long-writes.ts";
import type { Messenger } from "./messenger.ts";
import { remoteService } from "./remote-service.ts";

/** The files of the other side. Changes of one file happen in the order in which they are asked for, as over there. */
export function remoteFiles(messenger: Messenger): Files {
  const files = remoteService<Files>(messenger, "files");
  const writes = new LongWrites();
  const changes: Partial<Files> = {
    writeAtomic: (path, content) => writes.write(path, content, () => files.writeAtomic(path, content)),
    append: (path, content) => writes.write(path, content, () => files.append(path, content)),
    appendDurable: (path, content) => writes.write(path, content, () => files.appendDurable(path, content)),
    remove: (path) => writes.after(path, () => files.remove(path)),
    rename: (from, to) => writes.after(from, () => writes.after(to, () => files.rename(from, to))),
    renameUnlessTaken: (from, to) =>
      writes.after(from, () => writes.after(to, () => files.renameUnlessTaken(from, to))),
  };
  return Object.assign(Object.create(files), changes) as Files;
}
