import { hostname } from "node:os";
import { APP_SHELL_CHANNEL } from "../../src/platform/app-shell.ts";
import { NodeFiles } from "../../src/platform/files.node.ts";
import type { Messenger } from "../../src/platform/messenger.ts";
import { MethodChannel } from "../../src/platform/method-channel.ts";
import { MissingHandlerError, PlatformCallError } from "../../src/platform/platform-call-error.ts";
import type { SecureStore } from "../../src/platform/secure-store.ts";
import { StandardCodec } from "../../src/platform/standard-codec.ts";
import { downloadsFolderIn } from "../downloads-folder.node.ts";
import type { HostPart, PageSession } from "../page-session.node.ts";
import { connectionKinds, onNetworkChange } from "./network-watch.node.ts";
import { openDownloadedFile, openFolder, openNetworkSettings, writeMail } from "./system-opener.node.ts";

type Methods = Record<string, (argument: Record<string, unknown>) => unknown>;

/** What a test has the shell answer: a result, an error, or that it doesn't know the method. */
export type RecordedAnswer = { readonly result: unknown } | { readonly error: string } | "notImplemented";

const codec = new StandardCodec({ maps: "objects" });

/**
 * The native side of `app_shell` on this machine.
 *
 * What only a phone has isn't implemented here, so that the app hides it or says that it can't be done. Tests
 * record answers in its place and read what was asked.
 */
export class AppShell implements HostPart {
  readonly #filesDirectory: string;
  readonly #secureStore: SecureStore;
  readonly #launchUrls: string[] = [];
  readonly #answers = new Map<string, RecordedAnswer>();
  #calls: { readonly method: string; readonly argument: unknown }[] | null = null;
  #page: MethodChannel | null = null;

  constructor(options: { filesDirectory: string; secureStore: SecureStore }) {
    this.#filesDirectory = options.filesDirectory;
    this.#secureStore = options.secureStore;
  }

  attach(session: PageSession): void {
    session.onEnd(this.serve(session.messenger));
  }

  /** Answers the calls that come over `messenger` until the returned function is called. */
  serve(messenger: Messenger): () => void {
    const page = new MethodChannel(messenger, APP_SHELL_CHANNEL, codec);
    this.#page = page;
    let stopWatching: (() => void) | null = null;
    const methods: Methods = {
      ...this.#methods,
      watchNetwork: () => {
        stopWatching ??= onNetworkChange(() => tell(page, "networkChanged"));
      },
    };
    page.setHandler((method, argument) => {
      this.#calls?.push({ method, argument });
      const recorded = this.#answers.get(method);
      if (recorded !== undefined) return play(recorded, method);
      const call = Object.hasOwn(methods, method) ? methods[method] : null;
      if (!call) throw new MissingHandlerError(method);
      return call((argument ?? {}) as Record<string, unknown>);
    });
    return () => {
      stopWatching?.();
      page.setHandler(null);
      if (this.#page === page) this.#page = null;
    };
  }

  /** Keeps an address that came from outside until the app takes it. It may be any text: the app decides. */
  handOver(launchUrl: string): void {
    this.#launchUrls.push(launchUrl);
    if (this.#page) tell(this.#page, "launchUrlArrived");
  }

  /** Sets what a method answers from now on; null gives it back to the machine. */
  record(method: string, answer: RecordedAnswer | null): void {
    if (answer === null) this.#answers.delete(method);
    else this.#answers.set(method, answer);
  }

  /** The calls since this was last asked. The first time there are none: calls are kept only from then on. */
  takeCalls(): readonly { readonly method: string; readonly argument: unknown }[] {
    const calls = this.#calls ?? [];
    this.#calls = [];
    return calls;
  }

  readonly #methods: Methods = {
    filesDir: () => this.#filesDirectory,
    deviceInfo: () => ({ name: hostname(), type: "android" }),
    takeLaunchUrl: () => this.#launchUrls.shift() ?? null,
    freeBytes: async () => BigInt(await new NodeFiles().freeBytes(this.#filesDirectory)),
    connectionKinds,
    openNetworkSettings,
    openDownloads: () => openFolder(this.#downloads),
    openFile: ({ path: file }) => openDownloadedFile(this.#downloads, String(file)),
    share: ({ text, subject }) => writeMail(String(text), typeof subject === "string" ? subject : ""),
    vaultAvailable: () => this.#authentication !== null,
    vaultHas: async () => this.#authentication !== null && (await this.#secureStore.read(VAULT_KEY)) !== null,
    vaultRead: async () => (this.#authentication ? this.#secureStore.read(VAULT_KEY) : null),
    vaultSave: async ({ key }) => {
      // Without authentication anybody at this machine could read the key back.
      if (this.#authentication === null) throw new MissingHandlerError("this device has no authentication");
      if (this.#authentication) await this.#secureStore.write(VAULT_KEY, String(key));
    },
    vaultClear: () => this.#secureStore.remove(VAULT_KEY),
  };

  get #downloads(): string {
    return downloadsFolderIn(this.#filesDirectory);
  }

  /**
   * Whether the person proves who they are when asked for a finger or a face. Null on a machine that can't
   * ask: only a recorded answer to "authenticate" makes this one able to.
   */
  get #authentication(): boolean | null {
    const recorded = this.#answers.get("authenticate");
    return typeof recorded === "object" && "result" in recorded ? recorded.result === true : null;
  }
}

const VAULT_KEY = "app_shell.vault";

function play(recorded: RecordedAnswer, method: string): unknown {
  if (recorded === "notImplemented") throw new MissingHandlerError(method);
  if ("error" in recorded) throw new PlatformCallError(recorded.error);
  return recorded.result;
}

/** The page may be closing, or not listening yet: it asks again when it starts. */
function tell(page: MethodChannel, news: string): void {
  page.invoke(news).catch(() => {});
}
