import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";

/**
 * Chromium asks no server for anything that no page needs. What can't be turned off is sent to addresses that don't
 * exist.
 */
export const quietFlags: readonly string[] = [
  "--disable-background-networking",
  "--disable-component-update",
  "--component-updater=url-source=https://updates.invalid",
  "--disable-sync",
  "--gaia-url=https://accounts.invalid",
  "--disable-breakpad",
];

/** More requests that no page needs, by the names of Chromium's features. */
export const noisyFeatures: readonly string[] = [
  "OptimizationHints",
  "OptimizationGuideModelDownloading",
  "NetworkTimeServiceQuerying",
];

/** How the Chromium of every profile for web pages is started. */
export const chromiumFlags: readonly string[] = [
  "--remote-debugging-pipe",
  // Extensions can be installed through the pipe, and only so.
  "--enable-unsafe-extension-debugging",
  "--headless",
  "--disable-gpu",
  "--disable-quic",
  "--no-first-run",
  "--no-default-browser-check",
  "--no-startup-window",
  "--disable-default-apps",
  "--password-store=basic",
  // Chromium's sandbox doesn't work for root, and it is needed for everybody else.
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),

  ...quietFlags,

  // People stay signed in, as on any phone: the app brings their tabs back, and Chromium the cookies that go with them.
  "--restore-last-session",
  // The app offers to load a failed page again.
  "--disable-auto-reload",
  // Chromium's own window for printing would open where nobody sees it, and end PDF documents.
  "--disable-print-preview",
  // When memory is short, Chromium empties pages that nobody looks at. They stay the same pages, and load when they are
  // shown; else each would be another one, and its tab had lost it.
  "--enable-features=WebContentsDiscard",
  `--disable-features=${[
    // Two hidden pages for an address bar that nobody sees, and pages that run before they are opened.
    "WebUIOmniboxPopup",
    "WebUIOmniboxAimPopup",
    "Prerender2",
    ...noisyFeatures,
    // A button over each PDF that sends it to a cloud of Chromium's maker.
    "PdfSaveToDrive",
    // Chromium asks for a payment in a window that nobody sees.
    "WebPayments",
    // Sandboxed frames would begin before anybody could tell them which device they see.
    "IsolateSandboxedIframes",
    // Old request headers in which Chromium would tell sites this machine's own memory and screen.
    "ClientHintsDeviceMemory_DEPRECATED",
    "ClientHintsDPR_DEPRECATED",
    "ClientHintsResourceWidth_DEPRECATED",
    "ClientHintsViewportWidth_DEPRECATED",
  ].join()}`,
  `--disable-blink-features=${[
    // Without this, pages see that a program drives Chromium, and some refuse to work.
    "AutomationControlled",
    // For these, too, Chromium would open a window that nobody sees, and some of them keep all touches from the page.
    "WebAuth",
    "FedCm",
    "GetDisplayMedia",
    "DocumentPictureInPictureAPI",
    "EyeDropperAPI",
    "WebUSB",
    "WebHID",
    "Serial",
    "FileSystemAccessLocal",
  ].join()}`,
];

/** The environment of a Chromium with this profile. */
export function chromiumEnvironment(profile: string): NodeJS.ProcessEnv {
  // Chromium reads the names of files by the system's locale. Without one, as over SSH or in a container, or with one
  // that isn't installed, no file with an "ü" in its name would come or go. One that works stays: it knows accents, too.
  const { stdout, stderr } = spawnSync("locale", ["charmap"], { encoding: "utf8" });
  const hasLocale = stdout?.startsWith("UTF-8") && stderr === "";
  return {
    ...process.env,
    ...(!hasLocale && { LC_ALL: "C.UTF-8" }),
    // For each extension that goes, as after each clearing of the history, Chromium has the system look for icons of it in
    // the person's menus. There are none, and Chromium's end would wait for the search, on a busy machine for seconds.
    PATH: `${path.join(import.meta.dirname, "no-desktop")}:${process.env.PATH ?? ""}`,
    // Else the sites of crashed pages, incognito ones included, would stay with the person's own Chromium.
    BREAKPAD_DUMP_LOCATION: path.join(profile, CRASHES),
  };
}

/**
 * Writes the settings that Chromium reads only from its profile. No Chromium may run on the profile meanwhile. Without
 * `languages` Chromium uses its own.
 */
export function setPreferences(profile: string, languages: readonly string[], hidesAddresses: boolean): void {
  // Chromium would ask for a server's password in a window that nobody sees. A server whose ways to ask aren't known is
  // taken at its word instead: the page shows what it answers.
  changePreferences(path.join(profile, "Local State"), { auth: { schemes: "ntlm" } });
  forgetPages(profile);
  changePreferences(path.join(profile, "Default", "Preferences"), {
    // Chromium opens its window in the size of the last one, counted in other pixels: on a fine screen each start would
    // halve it, until there is no room left to draw in.
    browser: { window_placement: { left: 0, top: 0, right: 800, bottom: 600, maximized: false } },
    // Nobody would see Chromium's offers to fill in forms, only what they do to the fields.
    autofill: { profile_enabled: false, credit_card_enabled: false },
    credentials_enable_service: false,
    translate: { enabled: false },
    // Before it says that a certificate is wrong, Chromium would ask its maker's server whether somebody has to sign in to
    // the network. It still waits three seconds for that answer, except for the first such certificate of a run.
    alternate_error_pages: { enabled: false },
    // Whoever types a secret word on Chromium's warning would get to the unsafe site, and a page can ask people to type it.
    ssl: { error_override_allowed: false },
    // Else Chromium forgets who is signed in as soon as the last page is closed.
    session: { restore_on_startup: 1 },
    // The languages that sites hear where a page's own settings don't reach, for example while the page is left.
    ...(languages.length > 0 && { intl: { accept_languages: languages.join(), selected_languages: languages.join() } }),
    ...(hidesAddresses && { webrtc: { ip_handling_policy: "default_public_interface_only" } }),
    profile: {
      // Signing in and paying often needs the cookies of other sites, which Debian's Chromium refuses. Incognito pages
      // do without.
      cookie_controls_mode: 2,
      // The app asks before a form is sent without encryption. Chromium would show a page of its own instead.
      mixed_forms_warnings: false,
    },
    // Blocks addresses for other apps: Chromium would ask the person in a window that nobody sees.
    policy: {
      url_blocklist: ["*"],
      url_allowlist: ["http://*", "https://*", "blob:*", "data:*", "about:*", "chrome-extension://*"],
    },
  });
}

/** The folder in a profile in which Chromium describes crashed pages. */
const CRASHES = "crashes";

/**
 * Together with the sign-ins Chromium would also bring back its last pages, where nobody sees them and they go on for
 * ever. It also keeps what was typed there. No Chromium may run on the profile meanwhile.
 */
export function forgetPages(profile: string): void {
  for (const name of ["Default/Sessions", "Default/Sessions_Encrypted", CRASHES])
    rmSync(path.join(profile, name), { recursive: true, force: true });
}

/** No Chromium may run on the profile meanwhile. */
export function changePreferences(file: string, changes: Record<string, object | boolean>): void {
  const preferences = readPreferences(file);
  for (const [name, value] of Object.entries(changes)) {
    preferences[name] = typeof value === "object" ? { ...(preferences[name] as object), ...value } : value;
  }
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(preferences));
}

/** The preferences so far; none when the file is missing or broken, since Chromium would start anew then, too. */
function readPreferences(file: string): Record<string, unknown> {
  try {
    const found: unknown = JSON.parse(readFileSync(file, "utf8"));
    return typeof found === "object" ? { ...found } : {};
  } catch {
    return {};
  }
}
