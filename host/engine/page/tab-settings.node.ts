/*
 * Keeps the settings of one tab and the device its pages are told about, and turns them into
 * DevTools commands. A new session gets the settings as they stand; later, `apply` sends the
 * existing sessions only what has changed. Text zoom goes another way, through an agent in the
 * frames, and desktop mode also reaches the page size. Commands are built from the stored state,
 * so that has to be replaced before anything is sent.
 */
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { PageTarget } from "../chromium/page-target.node.ts";
import { userAgentOf } from "../headers/user-agent.ts";
import type { ToldDevice } from "../identity/identity-document.ts";
import { setForProcess } from "../identity/process-settings.node.ts";
import type { PageSize } from "../view/page-size.node.ts";
import type { PageFrames } from "./page-frames.node.ts";
import { zoomText } from "./zoom-text.injected.ts";

/** How a tab shows its pages. */
export interface TabSettings {
  readonly forceDark: boolean;
  readonly loadImages: boolean;
  /** Percent. */
  readonly textZoom: number;
  /** Null until somebody has chosen: then pages look like the app around them. */
  readonly colorScheme: "dark" | "light" | null;
  readonly desktopMode: boolean;
}

export const defaultTabSettings: TabSettings = {
  forceDark: false,
  loadImages: true,
  textZoom: 100,
  colorScheme: null,
  desktopMode: false,
};

/** Applies a tab's settings to all documents of its page; those that come later have them from the start. */
export class AppliedSettings {
  readonly #target: PageTarget;
  readonly #frames: PageFrames;
  readonly #size: PageSize;
  #settings = defaultTabSettings;
  #device: ToldDevice = { timezone: "", languages: [], hints: null };
  #endTextZoom: () => void = () => {};

  constructor(target: PageTarget, frames: PageFrames, size: PageSize) {
    this.#target = target;
    this.#frames = frames;
    this.#size = size;
    frames.addAgent("text", zoomText, () => {});
    target.onSession((session) => {
      // Only images are paused, as `Fetch.enable` below names no other type. A paused request
      // waits until it is answered, so each one is failed here.
      session.on("Fetch.requestPaused", ({ requestId }) => {
        session.send("Fetch.failRequest", { requestId, errorReason: "BlockedByClient" }).catch(() => {});
      });
      for (const key of keys) this.#applyTo(session, key);
    });
  }

  get current(): TabSettings {
    return this.#settings;
  }

  apply(settings: TabSettings): void {
    // From the defaults to a zoom of 150, only `textZoom` is left: `#applyTo` has no branch for
    // it, and the frames run `text.zoom(150)`.
    const changed = keys.filter((key) => settings[key] !== this.#settings[key]);
    this.#settings = settings;
    for (const key of changed) for (const session of this.#target.sessions) this.#applyTo(session, key);
    if (changed.includes("desktopMode")) this.#size.setDesktop(settings.desktopMode);
    if (changed.includes("textZoom")) {
      this.#endTextZoom();
      this.#endTextZoom = this.#frames.runEverywhere(`text.zoom(${settings.textZoom})`);
    }
  }

  /** What pages are told about the browser. */
  get userAgent(): ReturnType<typeof userAgentOf> {
    const { languages, hints } = this.#device;
    return userAgentOf(this.#target.browser.version, this.#settings.desktopMode, languages, hints);
  }

  /** Sets the device that pages are told about, which may be another one than this. */
  setDevice(device: ToldDevice): void {
    // Compares by identity: an equal device in a new object is sent to the sessions again.
    if (device === this.#device) return;
    this.#device = device;
    for (const session of this.#target.sessions) this.#tellDevice(session);
  }

  #applyTo(session: CdpSession, key: keyof TabSettings): void {
    const { forceDark, loadImages, colorScheme } = this.#settings;
    if (key === "forceDark") {
      // Without `enabled` the override is cleared, which is not the same as forcing dark mode off.
      session.post("Emulation.setAutoDarkModeOverride", forceDark ? { enabled: true } : {});
    } else if (key === "loadImages") {
      if (loadImages) session.post("Fetch.disable");
      else session.post("Fetch.enable", { patterns: [{ resourceType: "Image" }] });
    } else if (key === "colorScheme") {
      session.post("Emulation.setEmulatedMedia", {
        features: [{ name: "prefers-color-scheme", value: colorScheme ?? "" }],
      });
    } else if (key === "desktopMode") this.#tellDevice(session);
  }

  /**
   * Serves both `setDevice` and `desktopMode`, since the user agent depends on the two.
   */
  #tellDevice(session: CdpSession): void {
    session.post("Emulation.setUserAgentOverride", this.userAgent);
    setForProcess(session, this.#device);
  }
}

/**
 * A setting that is missing from the defaults would be neither compared nor sent.
 */
const keys = Object.keys(defaultTabSettings) as (keyof TabSettings)[];
