import { keepNewest } from "../../../src/toolkit/keep-newest.ts";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";

/** Chromium lets no page have more at once, but doesn't tell when one has gone. */
const MOST_PLAYERS = 1000;

/**
 * Tells when a page plays copy-protected media: with their address, or with null when the page has put them together
 * from what it had loaded before.
 *
 * Only Chromium's player knows it, once it has read the beginning of a medium.
 */
export class ProtectedMedia {
  readonly #session: CdpSession;
  /** What each player plays. */
  readonly #addresses = new Map<string, string>();

  constructor(session: CdpSession, onFound: (url: string | null) => void) {
    this.#session = session;
    session.on("Media.playerEventsAdded", ({ playerId, events }) => {
      for (const { value } of events) {
        const { event, url } = JSON.parse(value) as { event: string; url?: string };
        if (event === "kLoad" && url) keepNewest(this.#addresses, playerId, url, MOST_PLAYERS);
      }
    });
    session.on("Media.playerPropertiesChanged", ({ playerId, properties }) => {
      const tracks = properties.filter(({ name }) => name === "kVideoTracks" || name === "kAudioTracks");
      if (!tracks.some(({ value }) => /"encryption scheme":"(?!Unencrypted")/.test(value))) return;
      const url = this.#addresses.get(playerId) ?? "";
      onFound(/^https?:/i.test(url) ? url : null);
    });
  }

  watch(on: boolean): void {
    this.#session.post(on ? "Media.enable" : "Media.disable");
    if (!on) this.#addresses.clear();
  }
}
