import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync } from "node:fs";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { debugPrint, errorText, logFailure } from "../src/toolkit/error-reporter.ts";
import { endInTime } from "./end-in-time.node.ts";
import { CdpConnection, type CdpSession } from "./engine/chromium/cdp-connection.node.ts";
import {
  changePreferences,
  chromiumEnvironment,
  forgetPages,
  noisyFeatures,
  quietFlags,
} from "./engine/chromium/chromium-settings.node.ts";

/** How long after the window's end `onClosed` runs. By then it is certain whether another page has the app open. */
const CLOSED_AFTER_MS = 1_000;

interface OpenWindow {
  readonly child: ChildProcess;
  readonly connection: CdpConnection;
  /** See `endInTime`. */
  readonly end: () => void;
}

/** The app in a window of its own, at first as large as a phone's screen. */
export class AppWindow {
  readonly #profile: string;
  readonly #onClosed: () => void;
  #window: OpenWindow | null = null;

  /**
   * `dataFolder` keeps what the browser remembers of its window, apart from every other browser here. `onClosed` runs a
   * moment after the person has closed it.
   */
  constructor(dataFolder: string, onClosed: () => void) {
    this.#profile = path.join(dataFolder, "window");
    this.#onClosed = onClosed;
  }

  /** Opens the app's page at this address, in the window that is there or in a new one. */
  open(address: string): void {
    logFailure(this.#open(address), "The window couldn't be opened: ");
  }

  /** Brings the window to the front, also one that was minimised. */
  show(): void {
    if (this.#window) logFailure(showPage(this.#window), "The window couldn't be shown: ");
  }

  /** Settles when its browser has ended: the next start needs the profile. */
  async close(): Promise<void> {
    if (!this.#window) return;
    const { child, connection, end } = this.#window;
    connection.browser.send("Browser.close").catch(() => {});
    end();
    await once(child, "exit");
  }

  async #open(address: string): Promise<void> {
    const old = this.#window;
    if (old) {
      if (await showPage(old, address).catch(() => false)) return;
      // The old window is closing. Two can't share a profile, so the new one waits for its end.
      old.child.kill();
      if (this.#window === old) await once(old.child, "exit");
    }
    this.#start(address);
  }

  #start(address: string): void {
    this.#prepareProfile();
    const place = this.#lastPlace(address);
    const program = process.env.NIMBREL_CHROMIUM || "chromium";
    const flags = [
      // Others can read a command line, so the real address goes through the pipe. The browser remembers size and place of
      // a window by this one's path.
      `--app=${new URL("/", address).href}`,
      // The first window is as large as a phone's screen.
      ...(place?.bounds ?? ["--window-size=412,900"]),
      `--user-data-dir=${this.#profile}`,
      "--remote-debugging-pipe",
      // Chromium itself knows the system's language only with Debian's package chromium-l10n.
      `--accept-lang=${systemLanguage()},en`,
      "--enable-features=OverlayScrollbar",
      "--no-first-run",
      "--no-default-browser-check",
      ...quietFlags,
      `--disable-features=${noisyFeatures.join()}`,
      "--disable-extensions",
      "--password-store=basic",
      // Chromium's sandbox doesn't work for root, and it is needed for everybody else.
      ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
      // Else a bar over the app would warn of some of these flags.
      "--test-type",
    ];
    // Detached, since Ctrl+C is for the host alone: it lets the page save first.
    const child = spawn(program, flags, {
      env: chromiumEnvironment(this.#profile),
      stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
      detached: true,
    });
    const [, , , input, output] = child.stdio as unknown as [null, null, null, Writable, Readable];
    const window: OpenWindow = { child, connection: new CdpConnection(input, output), end: endInTime(child) };
    this.#window = window;
    followPage(window.connection, address, place?.isMaximized ?? false);
    const forget = () => {
      if (this.#window === window) this.#window = null;
    };
    child.once("error", (error) => {
      forget();
      debugPrint(`The window couldn't be opened: ${error.message}`);
    });
    child.once("exit", async (code) => {
      forget();
      if (code !== 0) return debugPrint("The window has failed. The app still runs: open its address in a browser");
      await sleep(CLOSED_AFTER_MS);
      if (!this.#window) this.#onClosed();
    });
  }

  /**
   * The last run had another address: what was kept of it only takes room, and may show what was deleted since. Nor may
   * the browser keep what is typed: it would open a private space for anybody, and cover the app with its questions.
   */
  #prepareProfile(): void {
    try {
      for (const name of ["Cache", "Code Cache", "Login Data", "Web Data"])
        rmSync(path.join(this.#profile, "Default", name), { recursive: true, force: true });
      forgetPages(this.#profile);
      changePreferences(this.#preferences, {
        autofill: { profile_enabled: false, credit_card_enabled: false },
        credentials_enable_service: false,
      });
    } catch (error) {
      // Its Chromium may still be writing. The next start tries again.
      debugPrint(`the window's profile stays as it is: ${errorText(error)}`);
    }
  }

  get #preferences(): string {
    return path.join(this.#profile, "Default", "Preferences");
  }

  /**
   * Where the window was when it was closed. Chromium stores the place under the address, but splits that at its dots,
   * and then doesn't find the place again.
   */
  #lastPlace(address: string): { readonly isMaximized: boolean; readonly bounds: readonly string[] | null } | null {
    const { hostname } = new URL(address);
    try {
      const { browser } = JSON.parse(readFileSync(this.#preferences, "utf8"));
      const names = `${hostname}_/`.split(".");
      const place = names.reduce((places, name) => places[name], browser.app_window_placement);
      const { left, top, right, bottom, maximized } = place;
      const bounds = [`--window-position=${left},${top}`, `--window-size=${right - left},${bottom - top}`];
      // Some desktops have Chromium take the whole screen for the size before.
      const isKnown = !maximized || right - left < place.work_area_right - place.work_area_left;
      return { isMaximized: maximized === true, bounds: isKnown ? bounds : null };
    } catch {
      // No window has been closed yet.
      return null;
    }
  }
}

function systemLanguage(): string {
  const { locale } = Intl.DateTimeFormat().resolvedOptions();
  return locale === "und" ? "en-US" : locale;
}

/**
 * Leads the window's first page to `address`, and fills the screen with it if it did so before: for the app Chromium has
 * no flag. When its page is closed, all ends: Chromium has windows of its own, such as that for passwords, and they
 * would keep it running, and the app.
 */
function followPage(connection: CdpConnection, address: string, isMaximized: boolean): void {
  const { browser } = connection;
  let page: string | null = null;
  browser.on("Target.targetCreated", ({ targetInfo: { type, targetId } }) => {
    if (type !== "page" || page) return;
    page = targetId;
    logFailure(leadPage(connection, targetId, address), "The window stays empty: ");
    if (isMaximized) logFailure(maximize(browser, targetId), "The window keeps its size: ");
  });
  browser.on("Target.targetDestroyed", ({ targetId }) => {
    if (targetId === page) browser.send("Browser.close").catch(() => {});
  });
  browser.send("Target.setDiscoverTargets", { discover: true }).catch(() => {});
}

async function maximize(browser: CdpSession, targetId: string): Promise<void> {
  const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
  await browser.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "maximized" } });
}

/**
 * Brings the window's page to the front, after leading it to `address` if there is one. False when the window has no
 * page any more.
 */
async function showPage({ connection }: OpenWindow, address?: string): Promise<boolean> {
  const { targetInfos } = await connection.browser.send("Target.getTargets");
  const page = targetInfos.find(({ type }) => type === "page");
  if (!page) return false;
  const { targetId } = page;
  if (address !== undefined) await leadPage(connection, targetId, address);
  await connection.browser.send("Target.activateTarget", { targetId });
  return true;
}

async function leadPage(connection: CdpConnection, targetId: string, url: string): Promise<void> {
  const { sessionId } = await connection.browser.send("Target.attachToTarget", { targetId, flatten: true });
  // The app copies and pastes for web pages, as a phone's app would: the browser must not ask for each start's address.
  for (const name of ["clipboard-read", "clipboard-write"])
    connection.browser.post("Browser.setPermission", {
      permission: { name, allowWithoutSanitization: false },
      setting: "granted",
      origin: new URL(url).origin,
    });
  await connection.session(sessionId).send("Page.navigate", { url });
}
