import { readStreamText } from "./stream-text.node.ts";

/** What is said at one time; times are in milliseconds of the film. */
interface Words {
  readonly from: number;
  readonly to: number;
  readonly text: string;
}

interface Piece {
  readonly to: number;
  readonly reference: string;
  /** Null until it has been asked for. */
  words: readonly Words[] | null;
}

/** The subtitles of an HLS stream, WebVTT in pieces. Each piece is loaded when the film comes near it. */
export class StreamSubtitles {
  readonly #stream: string;
  readonly #start: number;
  #pieces: readonly Piece[] = [];

  constructor(stream: string, playlist: string, start: number) {
    this.#stream = stream;
    this.#start = start;
    readStreamText(stream, playlist).then(
      (text) => {
        this.#pieces = piecesIn(text);
      },
      // The film plays without them.
      () => {},
    );
  }

  textAt(position: number): string {
    const at = this.#pieces.findIndex(({ to }) => position < to);
    const piece = this.#pieces[at];
    if (!piece) return "";
    this.#load(piece);
    // Pieces that have passed are forgotten.
    const passed = this.#pieces[at - 2];
    if (passed) passed.words = null;
    const next = this.#pieces[at + 1];
    if (next) this.#load(next);
    const words = piece.words?.filter(({ from, to }) => from <= position && position < to) ?? [];
    return words.map(({ text }) => text).join("\n");
  }

  #load(piece: Piece): void {
    if (piece.words) return;
    piece.words = [];
    readStreamText(this.#stream, piece.reference).then(
      (text) => {
        piece.words = wordsIn(text, this.#start);
      },
      // A piece that doesn't come is left out.
      () => {},
    );
  }
}

function piecesIn(playlist: string): Piece[] {
  const pieces: Piece[] = [];
  let end = 0;
  for (const line of playlist.split("\n").map((text) => text.trim())) {
    if (line.startsWith("#EXTINF:")) end += 1000 * Math.max(0, Number.parseFloat(line.slice(8)) || 0);
    else if (line !== "" && !line.startsWith("#")) pieces.push({ to: end, reference: line, words: null });
  }
  return pieces;
}

const CLOCK = String.raw`(?:(\d+):)?(\d\d):(\d\d)\.(\d{3})`;
const span = new RegExp(`^${CLOCK}[ \\t]+-->[ \\t]+${CLOCK}`);
/** After so many seconds the times of a stream begin again. */
const ROUND = 2 ** 33 / 90_000;

/** Reads one piece of the subtitles. `start` is the time at which the stream begins, in seconds. */
export function wordsIn(text: string, start: number): Words[] {
  const blocks = text.replace(/\r\n?/g, "\n").split(/\n\n+/);
  const shift = shiftIn(blocks[0]!, start);
  return blocks.flatMap((block) => {
    const lines = block.split("\n");
    // A name may stand in front of the times.
    const at = lines.findIndex((line, index) => index < 2 && span.test(line));
    if (at < 0) return [];
    const times = span.exec(lines[at]!)!;
    const said = lines.slice(at + 1).join("\n");
    return { from: timeIn(times, 1) + shift, to: timeIn(times, 5) + shift, text: plainText(said) };
  });
}

/** How much later the words come in the film than their times say. */
function shiftIn(head: string, start: number): number {
  const map = /^X-TIMESTAMP-MAP=(.*)$/m.exec(head)?.[1] ?? "";
  const ticks = /MPEGTS:(\d+)/.exec(map)?.[1];
  if (ticks === undefined) return 0;
  const local = new RegExp(`LOCAL:${CLOCK}`).exec(map);
  const shift = Number(ticks) / 90_000 - (local ? timeIn(local, 1) / 1000 : 0) - start;
  return Math.round(1000 * (shift - ROUND * Math.round(shift / ROUND)));
}

function timeIn(match: RegExpExecArray, at: number): number {
  const [hours, minutes, seconds, rest] = match.slice(at, at + 4).map((digits) => Number(digits ?? 0));
  return ((hours! * 60 + minutes!) * 60 + seconds!) * 1000 + rest!;
}

const characters: Readonly<Record<string, string>> = { amp: "&", lt: "<", gt: ">", nbsp: "\u00A0", lrm: "", rlm: "" };

function plainText(said: string): string {
  const text = said.replace(/<[^<>]*>/g, "").replace(/&(\w{2,4});/g, (all, name: string) => characters[name] ?? all);
  return text.trim();
}
