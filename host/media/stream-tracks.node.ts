import type { LibraryTrack } from "../../src/platform/media/media-calls.ts";
import { StreamSubtitles } from "./stream-subtitles.node.ts";
import { readStreamText } from "./stream-text.node.ts";

interface NamedTrack {
  readonly type: string;
  readonly name: string;
  readonly language: string | null;
  readonly address: string;
}

/** What an HLS stream says of its tracks and the media library leaves out: their names, and all subtitles. */
export class StreamTracks {
  /** `start` is the time at which the stream begins, in seconds: subtitles may count from there. */
  static async read(address: string, start: number): Promise<StreamTracks> {
    return new StreamTracks(address, start, namedIn(await readStreamText(address, address)));
  }

  readonly #address: string;
  readonly #start: number;
  readonly #sounds: readonly NamedTrack[];
  readonly #subtitles: ReadonlyMap<string, NamedTrack>;
  #chosen: { readonly id: string; readonly subtitles: StreamSubtitles } | null = null;

  constructor(address: string, start: number, tracks: readonly NamedTrack[]) {
    this.#address = address;
    this.#start = start;
    this.#sounds = tracks.filter(({ type }) => type === "AUDIO");
    const subtitles = tracks.filter(({ type, address }) => type === "SUBTITLES" && address !== "");
    // Each quality may have a group of its own, with the same languages.
    const unique = new Map(subtitles.map((track) => [`${track.language} ${track.name}`, track]));
    this.#subtitles = new Map([...unique.values()].map((track, index) => [`stream-${index}`, track]));
  }

  /** The subtitles that are shown, by their id; null for none of the stream. */
  get chosen(): string | null {
    return this.#chosen?.id ?? null;
  }

  /**
   * Shows the stream's subtitles with this id, and none of the stream for any other id. Answers whether there are such
   * subtitles.
   */
  choose(id: string | null): boolean {
    const track = this.#subtitles.get(id ?? "");
    const subtitles = track && new StreamSubtitles(this.#address, track.address, this.#start);
    this.#chosen = subtitles ? { id: id!, subtitles } : null;
    return subtitles !== undefined;
  }

  /** What is said at a place of the film, as far as it has come. */
  textAt(position: number): string {
    return this.#chosen?.subtitles.textAt(position) ?? "";
  }

  /** The tracks that the library lists, with all that it doesn't know. */
  complete(tracks: readonly LibraryTrack[]): LibraryTrack[] {
    const sounds = [...this.#sounds];
    const named = tracks.map((track) => {
      const at = track.kind === "audio" ? sounds.findIndex(({ language }) => language === track.language) : -1;
      return at < 0 ? track : { ...track, title: track.title ?? sounds.splice(at, 1)[0]!.name };
    });
    const subtitles = [...this.#subtitles].map(([id, { name, language }]) => {
      return { kind: "subtitle", id, title: name, language, selected: id === this.#chosen?.id } as const;
    });
    return [...named, ...subtitles];
  }
}

/** More than anybody would choose from. */
const MOST_TRACKS = 100;

function namedIn(playlist: string): NamedTrack[] {
  const lines = playlist.split("\n").filter((line) => line.startsWith("#EXT-X-MEDIA:"));
  return lines.slice(0, MOST_TRACKS).flatMap((line) => {
    const textOf = (name: string) => {
      const [, quoted, plain] = new RegExp(`[:,]${name}=(?:"([^"]*)"|([^",\\s]*))`).exec(line) ?? [];
      return quoted ?? plain ?? "";
    };
    const track = { type: textOf("TYPE"), name: textOf("NAME").slice(0, 200), address: textOf("URI") };
    // Forced ones only translate what is foreign in the film: nobody chooses them.
    return textOf("FORCED") === "YES" ? [] : [{ ...track, language: textOf("LANGUAGE").slice(0, 20) || null }];
  });
}
