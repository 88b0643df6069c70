/**
 * How the app and a player of the media library talk. The player runs in a process of its own, since a film can end it.
 *
 * Times are in milliseconds.
 */
export interface PlayerCalls {
  /**
   * Opens a file of the app, by its path, or an address of this machine; it plays as soon as it can. `run` is a number
   * that its news carry.
   */
  open(run: number, address: string, start: number): Promise<void>;
  /** At the end of a film it begins anew. */
  play(): Promise<void>;
  pause(): Promise<void>;
  stop(): Promise<void>;
  seek(position: number): Promise<void>;
  /** 0 to 100, by how loud it sounds: 50 sounds half as loud as 100. */
  setVolume(volume: number): Promise<void>;
  setRate(rate: number): Promise<void>;
  selectTrack(kind: TrackKind, id: string): Promise<void>;
  /** Sets how long the player waits for a silent server. Answers the value that the library has taken. */
  setNetworkTimeout(seconds: number): Promise<string>;
}

export interface FilmSize {
  readonly width: number;
  readonly height: number;
}

export type TrackKind = "audio" | "subtitle";

/** A track as the library lists it. */
export interface LibraryTrack {
  readonly kind: TrackKind;
  readonly id: string;
  readonly title: string | null;
  readonly language: string | null;
  readonly selected: boolean;
}

/** What has changed in a player. */
export interface PlayerNews {
  readonly playing?: boolean;
  readonly buffering?: boolean;
  /** The film has played to its end. */
  readonly completed?: boolean;
  readonly position?: number;
  /** 0 while nobody knows it. */
  readonly duration?: number;
  /** Up to which time the film has been loaded. */
  readonly buffered?: number;
  readonly rate?: number;
  /** The size in which the pictures should be shown; null when there are none. */
  readonly width?: number | null;
  readonly height?: number | null;
  readonly tracks?: readonly LibraryTrack[];
  /** The text to show now; "" for none. */
  readonly subtitle?: string;
  /** The film has a sound track, and the machine nothing that plays it. */
  readonly isMute?: boolean;
  readonly error?: string;
  readonly log?: { readonly prefix: string; readonly level: string; readonly text: string };
}

/** What a player asks of the app. */
export interface PlayerListener {
  /** Settles once the app has heard the news. */
  tell(run: number, news: PlayerNews): Promise<void>;
}

/** What the process of a player is started with. */
export interface PlayerOptions {
  /** Names the socket on which its pictures go out. */
  readonly key: string;
}

/** The process that waits for the next film. */
export interface PlayerReserve {
  /** A film will be opened in a moment. */
  prepare(): Promise<void>;
  end(): Promise<void>;
}

/** In front of the pixels of each picture: its number (4 bytes), width and height (2 bytes each). */
export const PICTURE_HEAD = 64;
