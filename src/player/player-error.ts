export type PlayerErrorKind = "network" | "decode" | "render" | "unsupported" | "sourceGone";

/** Why something doesn't play. The message is for the log: the media library's own, or the app's in its form. */
export class PlayerError extends Error {
  override readonly name = "PlayerError";
  readonly kind: PlayerErrorKind;

  constructor(kind: PlayerErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

const openFailure = /^(?:Failed to open |Cannot open file )(.*)$/s;

/** What couldn't be opened, as the message names it; null for other messages. */
export function failedAddressIn(message: string): string | null {
  return openFailure.exec(message)?.[1] ?? null;
}

const output =
  /^video output:|video_out|failed to initialize a video output|video output initialization failed|vo\/|egl|opengl|render context/;
const decoder =
  /could not open codec|could not create device|decoder init failed|failed to initialize a (?:video )?decoder|no decoder|decoder not found|unsupported hwdec/;

/** The kind of failure that the media library's message tells of. */
export function classifyPlayerError(message: string): PlayerErrorKind {
  const text = message.toLowerCase();
  // Paths and addresses hold any words.
  const namesPlace = /[/\\]/.test(failedAddressIn(message) ?? "");
  if (!namesPlace && (output.test(text) || decoder.test(text))) return "render";
  if (/no such file|not found|failed to open|permission denied/.test(text)) return "sourceGone";
  if (/unrecognized file format|failed to recognize|no audio or video|unsupported/.test(text)) return "unsupported";
  return /network|connection|timed out|http error/.test(text) ? "network" : "decode";
}

/** Leaves out what addresses of other machines say behind "?": it may be a secret. */
export function redactUrlQueries(text: string): string {
  // Addresses without "?" match as well: else the search would begin anew at each "http://" inside of one.
  const addresses = /(https?:\/\/([^/\s?#]+)(?:\/[^\s?#]*)?)(\?\S*)?/g;
  return text.replace(addresses, (address, place: string, authority: string, query?: string) => {
    const host = authority.toLowerCase().replace(/:.*/, "");
    return query === undefined || host === "127.0.0.1" || host === "localhost" ? address : `${place}?…`;
  });
}
