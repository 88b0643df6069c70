export type FileKind = "file" | "directory" | "other";

export interface FileInfo {
  readonly kind: FileKind;
  readonly size: number;
  /** Milliseconds since 1970. */
  readonly modified: number;
}

export interface DirectoryEntry extends FileInfo {
  readonly name: string;
}

/**
 * The files of the app. All paths are absolute and lie in the app's own directories.
 *
 * Failures are `PlatformCallError`s with the code "notFound", "exists", "noSpace", "denied" (outside the
 * app's directories, or no rights) or "failed".
 */
export interface Files {
  read(path: string): Promise<Uint8Array>;
  /** At most `length` bytes from `start` on; fewer at the end of the file. */
  readRange(path: string, start: number, length: number): Promise<Uint8Array>;
  /** Null when there is no such file. */
  readText(path: string): Promise<string | null>;
  /**
   * Replaces the file as a whole, creating missing directories: it is old or new at any moment, never torn.
   * Bytes go to a ".tmp" sibling, are flushed and then moved over the target.
   */
  writeAtomic(path: string, content: Uint8Array | string): Promise<void>;
  /** Adds to the end of the file, creating it and missing directories. */
  append(path: string, content: Uint8Array | string): Promise<void>;
  /** Like `append`, but settles only when the bytes are on the disk itself. */
  appendDurable(path: string, content: Uint8Array | string): Promise<void>;
  /** Drops the first lines of a file until it has no more than `maxBytes`, without sending any of it to the caller. */
  keepLastLines(path: string, maxBytes: number): Promise<void>;
  /** Null when there is nothing at that path. */
  info(path: string): Promise<FileInfo | null>;
  list(directory: string): Promise<DirectoryEntry[]>;
  createDirectory(path: string): Promise<void>;
  /** Deletes a file or a whole directory; false when there was nothing. */
  remove(path: string): Promise<boolean>;
  /** Moves over an existing file. */
  rename(from: string, to: string): Promise<void>;
  /**
   * Moves a file to a name that isn't taken yet; false when it is. The same call made again completes a move that was
   * interrupted.
   */
  renameUnlessTaken(from: string, to: string): Promise<boolean>;
  setModified(path: string, modified: number): Promise<void>;
  /**
   * Creates an empty file that nobody else gets: `name` itself, or with " (1)", " (2)" … before its ending.
   * Answers its path.
   */
  reserve(directory: string, name: string): Promise<string>;
  freeBytes(path: string): Promise<number>;
}
