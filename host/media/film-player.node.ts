import { realpathSync, statSync } from "node:fs";
import { SILENT_SERVER } from "../../src/platform/engine/gateway-protocol.ts";
import { isInside } from "../../src/platform/is-inside.node.ts";
import type { LibraryTrack, PlayerCalls, PlayerNews, TrackKind } from "../../src/platform/media/media-calls.ts";
import { PlatformCallError } from "../../src/platform/platform-call-error.ts";
import { systemClock, within } from "../../src/toolkit/clock.ts";
import { failureText } from "./failure-text.ts";
import { Mpv, type MpvEvent } from "./libmpv.node.ts";
import { StreamTracks } from "./stream-tracks.node.ts";

const TICK_MS = 200;
/** How often the subtitles of a stream are looked up. */
const WORDS_MS = 50;
/** Shorter seeks don't count as waiting. */
const LONG_SEEK_MS = 250;
/** How long the library may take to begin a seek, on a busy machine. */
const DEPARTURE_MS = 1000;
/** How long a stream may take to open when the server of one of its parts has been silent: perhaps the others come. */
const SILENT_LIMIT_MS = 20_000;
/** How much may be missing at the end of a film: few durations are exact. */
const TAIL_MS = 5_000;
/** A position this far from where it should be can't be true, see `#position`. */
const LEAP_MS = 1_000;

/** Lines of the log that tell of a film of which a part hasn't come, or only at a second attempt. */
const lostConnection = /^(http: (Stream ends prematurely|Will reconnect)|Seek failed)/;

const options: Readonly<Record<string, string>> = {
  vo: "libmpv",
  // Without a device for sound the film plays in silence.
  ao: "pulse,alsa,null",
  config: "no",
  terminal: "no",
  "load-scripts": "no",
  ytdl: "no",
  // Films come from anywhere. Other readers would follow what playlists and cut marks name, wherever that leads.
  demuxer: "lavf",
  "autoload-files": "no",
  "video-rotate": "no",
  idle: "yes",
  "keep-open": "yes",
  // Paused at its end, a film would hand that on to the next one.
  "keep-open-pause": "no",
  // The page asks for pictures in the film's own shape. What rounding adds to it would stay empty, a bright line.
  keepaspect: "no",
  "osd-level": "0",
  "sub-visibility": "no",
  // 8K and a little more: a few bytes can stand for pictures that no memory holds.
  "vd-lavc-o": "max_pixels=35700000",
  "demuxer-max-bytes": "64MiB",
  "demuxer-max-back-bytes": "16MiB",
};
/**
 * The protocols that the library may use: for a stream those of its pieces, and none but the file itself for a film on
 * the disk.
 */
const allowed = { stream: "http,tcp,crypto,data", file: "file" };

/** Nobody reads more at once, and no film has more tracks. */
const LONGEST_SUBTITLE = 1000;
const MOST_TRACKS = 200;

/** Subtitles that are pictures. The library draws them, the app draws all others. */
const drawnSubtitles = /^(hdmv_pgs_subtitle|dvd_subtitle|dvb_subtitle|xsub)$/;

interface MpvTrack {
  readonly id: number;
  readonly type: string;
  readonly title?: string;
  readonly lang?: string;
  readonly selected: boolean;
  readonly codec?: string;
}

interface FilmPlayerOptions {
  /** Only files in these folders play. */
  readonly folders: readonly string[];
  tell(run: number, news: PlayerNews): void;
  /** Answered by drawing, see `MpvListener`. */
  pictureReady(): void;
}

/** Plays one film after the other with libmpv, and tells what becomes of them. */
export class FilmPlayer implements PlayerCalls {
  readonly mpv: Mpv;
  readonly #options: FilmPlayerOptions;
  #run = 0;
  #address = "";
  /** The library's number of the film that was opened last. Events of any other film are out of date. */
  #entry = "";
  #isCurrent = false;
  #news: PlayerNews = {};
  readonly #log: string[] = [];
  #failure: string | null = null;
  #isWaiting = false;
  #seekingSince: number | null = null;
  #openingSince: number | null = null;
  /** Where the film has broken off the last time. */
  #brokeAt: number | null = null;
  #hasReachedEnd = false;
  /** Null for all but streams, and until the stream's list of tracks has come. */
  #streamTracks: StreamTracks | null = null;
  #words = "";
  #wordsTimer: NodeJS.Timeout | undefined;
  /** The position that was last asked for. */
  #target = 0;
  #seek: PromiseWithResolvers<void> | null = null;
  #told = { position: -1, buffered: 0 };
  #ticks: NodeJS.Timeout | null = null;

  constructor(given: FilmPlayerOptions) {
    this.#options = given;
    this.mpv = new Mpv(options, {
      hear: (event) => this.#hear(event),
      heardAll: () => this.#heardAll(),
      pictureReady: given.pictureReady,
    });
    this.mpv.observe("pause", "paused-for-cache", "seeking", "eof-reached", "duration", "speed");
    this.mpv.observe("dwidth", "dheight", "track-list", "sub-text", "current-ao");
  }

  async open(run: number, address: string, start: number): Promise<void> {
    if (address !== this.#address) {
      this.#brokeAt = null;
      this.#streamTracks = null;
      clearInterval(this.#wordsTimer);
    }
    // A player that waits for its first film has nothing to tell.
    this.#ticks ??= setInterval(() => this.#tick(), TICK_MS);
    this.#run = run;
    this.#address = address;
    this.#isCurrent = false;
    this.#news = {};
    this.#told = { position: -1, buffered: 0 };
    this.#hasReachedEnd = false;
    this.#target = start;
    this.#words = "";
    const refusal = refusalOf(address, this.#options.folders);
    if (refusal) {
      this.mpv.command("stop");
      this.#options.tell(run, { error: refusal });
      return;
    }
    this.mpv.set("demuxer-lavf-o", `protocol_whitelist=[${this.#isFile ? allowed.file : allowed.stream}]`);
    // A stream may name any address, and only the server that gives it knows what belongs to it. So that server is
    // asked for all of them, as a proxy.
    this.mpv.set("http-proxy", this.#isFile ? "" : new URL(address).origin);
    this.mpv.set("start", start > 0 ? String(start / 1000) : "none");
    this.mpv.set("pause", "no");
    this.#openingSince = performance.now();
    if (!this.mpv.command("loadfile", address, "replace")) throw new PlatformCallError("failed", "not opened");
    this.#entry = this.mpv.get("playlist/0/id") ?? "";
  }

  async play(): Promise<void> {
    if (this.mpv.get("eof-reached") === "yes") this.mpv.command("seek", "0", "absolute");
    this.mpv.set("pause", "no");
  }

  async pause(): Promise<void> {
    this.mpv.set("pause", "yes");
  }

  async stop(): Promise<void> {
    this.mpv.command("stop");
  }

  /** Settles when the film has left its old place: on a busy machine the library still tells that for a while. */
  async seek(position: number): Promise<void> {
    this.#target = position;
    this.#seek ??= Promise.withResolvers();
    const { promise } = this.#seek;
    const isAccepted = this.mpv.command("seek", String(position / 1000), "absolute+exact");
    // Where nobody can seek, the library says nothing more.
    if (isAccepted) await within(systemClock, DEPARTURE_MS, promise, () => {});
  }

  async setVolume(volume: number): Promise<void> {
    this.mpv.set("volume", String(volume));
  }

  async setRate(rate: number): Promise<void> {
    this.mpv.set("speed", String(rate));
  }

  async selectTrack(kind: TrackKind, id: string): Promise<void> {
    if (kind === "audio") {
      this.mpv.set("aid", id);
      return;
    }
    const wasOfStream = Boolean(this.#streamTracks?.chosen);
    const isOfStream = this.#streamTracks?.choose(id) ?? false;
    this.mpv.set("sid", isOfStream ? "no" : id);
    clearInterval(this.#wordsTimer);
    if (isOfStream) this.#wordsTimer = setInterval(() => this.#showWords(), WORDS_MS);
    else if (!wasOfStream) return;
    // The library doesn't know the stream's own subtitles, and so doesn't report this change.
    this.#words = "";
    this.#add({ tracks: this.#tracksIn(this.mpv.get("track-list")), subtitle: "" });
    this.#flush();
  }

  async setNetworkTimeout(seconds: number): Promise<string> {
    if (!this.mpv.set("network-timeout", String(seconds))) throw new PlatformCallError("failed", "refused");
    return this.mpv.get("network-timeout") ?? "";
  }

  /**
   * Whether the film takes too long to open. The library would go on: when a stream doesn't come, it asks for one piece
   * after the other, and a live stream never runs out of them.
   */
  #isStuck(): boolean {
    if (this.#openingSince === null) return false;
    const isSilent = this.#log.some((line) => line.includes(SILENT_SERVER));
    const limit = 1000 * Number(this.mpv.get("network-timeout")) + 1000;
    return performance.now() - this.#openingSince > (isSilent ? Math.min(limit, SILENT_LIMIT_MS) : limit);
  }

  get #isFile(): boolean {
    return this.#address.startsWith("/");
  }

  get #isHls(): boolean {
    return this.mpv.get("file-format") === "hls";
  }

  /**
   * Where the film is. When nothing more comes of a stream, the library may say that it is at the film's end: then the
   * end of what has come counts.
   */
  get #position(): number {
    const position = milliseconds(this.mpv.get("time-pos"));
    if (!this.#isHls) return position;
    const came = this.mpv.get("demuxer-cache-time");
    if (came === null) return this.#target;
    return position > milliseconds(came) + LEAP_MS ? milliseconds(came) : position;
  }

  #add(news: PlayerNews): void {
    this.#news = { ...this.#news, ...news };
  }

  #hear(event: MpvEvent): void {
    if (event.type === "start") {
      this.#isCurrent = event.entry === this.#entry;
      this.#log.length = 0;
      // Properties that stay the same with the next film aren't reported anew.
      if (this.#isCurrent) this.#add({ playing: this.mpv.get("pause") === "no", rate: Number(this.mpv.get("speed")) });
    } else if (!this.#isCurrent) return;
    else if (event.type === "log") this.#hearLog(event);
    else if (event.type === "property") this.#add(this.#newsOf(event.name, event.value));
    else if (event.type === "loaded") this.#startStream();
    else if (event.type === "sought") {
      // Of several seeks in a row, only the last one counts.
      if (Math.abs(milliseconds(this.mpv.get("time-pos")) - this.#target) > LEAP_MS) return;
      this.#seek?.resolve();
      this.#seek = null;
    } else if (event.type === "shown") this.#add({ position: this.#position });
    else if (event.type === "end") this.#failure = event.error;
  }

  #startStream(): void {
    this.#openingSince = null;
    // The list of a live stream would have to be read again and again.
    if (!this.#isHls || this.mpv.get("seekable") !== "yes") return;
    const run = this.#run;
    StreamTracks.read(this.#address, Number(this.mpv.get("demuxer-start-time") ?? 0)).then(
      (tracks) => {
        if (run !== this.#run) return;
        // Perhaps the same film is opened again.
        tracks.choose(this.#streamTracks?.chosen ?? null);
        this.#streamTracks = tracks;
        this.#add({ tracks: this.#tracksIn(this.mpv.get("track-list")) });
        this.#flush();
      },
      // The film plays without them.
      () => {},
    );
  }

  #showWords(): void {
    const words = (this.#isCurrent && this.#streamTracks?.textAt(this.#position)) || "";
    if (words === this.#words) return;
    this.#words = words;
    this.#add({ subtitle: words.slice(0, LONGEST_SUBTITLE) });
    this.#flush();
  }

  /** Tells what the events have brought. The reason of a failure comes after the failure, so both wait until here. */
  #heardAll(): void {
    if (this.#hasReachedEnd) this.#add(this.#newsOfEnd());
    this.#hasReachedEnd = false;
    if (this.#failure !== null) this.#add({ error: failureText(this.#failure, this.#address, this.#log) });
    this.#flush();
    this.#failure = null;
  }

  #flush(): void {
    if (Object.keys(this.#news).length === 0) return;
    this.#options.tell(this.#run, this.#news);
    // Later events of the failed film would look like another failure.
    if (this.#news.error !== undefined) this.#isCurrent = false;
    this.#news = {};
  }

  #hearLog({ level, prefix, text }: Extract<MpvEvent, { type: "log" }>): void {
    this.#log.push(text);
    if (level === "fatal") this.#add({ log: { level, prefix, text } });
    // The film would go on without its pictures.
    if (prefix === "vd" && /^Failed to initialize a decoder/.test(text)) this.#add({ error: text });
  }

  #newsOf(name: string, value: string | null): PlayerNews {
    switch (name) {
      case "pause":
        return { playing: value === "no" };
      case "paused-for-cache":
        this.#isWaiting = value === "yes";
        return { buffering: this.#isWaiting };
      case "seeking":
        this.#seekingSince = value === "yes" ? performance.now() : null;
        return value === "yes" ? {} : { buffering: this.#isWaiting };
      case "eof-reached":
        this.#hasReachedEnd = value === "yes";
        return { position: this.#position, completed: false };
      case "duration":
        return { duration: milliseconds(value) };
      case "speed":
        return { rate: Number(value) };
      case "dwidth":
        return { width: value === null ? null : Number(value) };
      case "dheight":
        return { height: value === null ? null : Number(value) };
      case "track-list":
        return { tracks: this.#tracksIn(value) };
      case "sub-text":
        return this.#streamTracks?.chosen ? {} : { subtitle: (value ?? "").slice(0, LONGEST_SUBTITLE) };
      case "current-ao":
        return { isMute: value === "null" };
    }
    return {};
  }

  #tracksIn(list: string | null): readonly LibraryTrack[] {
    const tracks: readonly MpvTrack[] = JSON.parse(list ?? "[]");
    const shown = tracks.find(({ type, selected }) => type === "sub" && selected);
    this.mpv.set("sub-visibility", drawnSubtitles.test(shown?.codec ?? "") ? "yes" : "no");
    const known = tracks
      .filter(({ type }) => type !== "video")
      .slice(0, MOST_TRACKS)
      .map(listed);
    return this.#streamTracks?.complete(known) ?? known;
  }

  #newsOfEnd(): PlayerNews {
    const position = this.#position;
    if (!this.#isBroken(position)) return { position, completed: true };
    this.#brokeAt = position;
    return { position, error: "network: the stream has ended before the film" };
  }

  /** A connection that is lost for good ends a film as if it were over. */
  #isBroken(position: number): boolean {
    if (this.#isFile || milliseconds(this.mpv.get("duration")) - position < TAIL_MS) return false;
    if (!this.#isHls) {
      if (this.#log.some((line) => lostConnection.test(line))) return true;
      // Some films are shorter than they say: all of this one has come. Where a server can't go on in the middle of a
      // film, the library doesn't tell that it has fallen silent.
      if (Number(this.mpv.get("stream-end")) > 0 && this.mpv.get("seekable") === "yes") return false;
    }
    // The library leaves out the pieces of a stream that it doesn't get.
    if (this.#log.some((line) => line.startsWith("hls: Failed to open segment"))) return true;
    // For other streams nothing tells. When this one has ended here before, there is nothing behind this place.
    return this.#brokeAt === null || Math.abs(position - this.#brokeAt) > 1000;
  }

  /** Tells what changes all the time. */
  #tick(): void {
    if (!this.#isCurrent) return;
    if (this.#seekingSince !== null && performance.now() - this.#seekingSince > LONG_SEEK_MS) {
      this.#add({ buffering: true });
    }
    if (this.#isStuck()) {
      this.mpv.command("stop");
      this.#add({ error: failureText("loading failed", this.#address, this.#log) });
    }
    const told = this.#told;
    this.#told = { position: this.#position, buffered: milliseconds(this.mpv.get("demuxer-cache-time")) };
    if (this.#told.position !== told.position) this.#add({ position: this.#told.position });
    if (this.#told.buffered !== told.buffered) this.#add({ buffered: this.#told.buffered });
    this.#flush();
  }
}

/** Why something isn't even opened; null for what may be played: files of these folders and what this machine serves. */
function refusalOf(address: string, folders: readonly string[]): string | null {
  if (/^https?:\/\/(127\.0\.0\.1|localhost|\[::1\])(:\d+)?\//i.test(address)) return null;
  if (!address.startsWith("/")) return "unsupported address";
  try {
    const file = realpathSync(address);
    const isKnown = folders.some((folder) => isInside(folder, file));
    if (isKnown && statSync(file).isFile()) return null;
  } catch {
    // It isn't there.
  }
  return `Cannot open file '${address}': No such file or directory`;
}

function milliseconds(seconds: string | null): number {
  return Math.max(0, Math.round(Number(seconds ?? 0) * 1000) || 0);
}

function listed({ id, type, title, lang, selected }: MpvTrack): LibraryTrack {
  const kind = type === "audio" ? "audio" : "subtitle";
  return { kind, id: String(id), title: title?.slice(0, 200) ?? null, language: lang?.slice(0, 20) ?? null, selected };
}
