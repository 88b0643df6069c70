import { type ChildProcess, spawn } from "node:child_process";
import path from "node:path";
import { debugPrint } from "../src/toolkit/error-reporter.ts";

/** The app in a window of its own, as large as a phone's screen. */
export class AppWindow {
  readonly #profile: string;
  readonly #windows = new Set<ChildProcess>();

  /** `dataFolder` keeps what the browser remembers of its window, apart from every other browser here. */
  constructor(dataFolder: string) {
    this.#profile = path.join(dataFolder, "window");
  }

  open(address: string): void {
    const program = process.env.NIMBREL_CHROMIUM || "chromium";
    const flags = [
      `--app=${address}`,
      "--window-size=412,900",
      `--user-data-dir=${this.#profile}`,
      "--no-first-run",
      "--no-default-browser-check",
      "--disable-sync",
      "--disable-extensions",
      "--password-store=basic",
      // Chromium's sandbox doesn't work for root, and it is needed for everybody else.
      ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
    ];
    const child = spawn(program, flags, { stdio: "ignore" });
    this.#windows.add(child);
    child.once("error", (error) => debugPrint(`The window couldn't be opened: ${error.message}`));
    child.once("exit", () => this.#windows.delete(child));
  }

  close(): void {
    for (const child of this.#windows) child.kill();
  }
}
