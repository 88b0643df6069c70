import { type EngineApi, engineApiMethods } from "../platform/engine/engine-api.ts";
import {
  type EngineEventSender,
  type EngineHandlers,
  engineEventSender,
  serveEngineGroup,
  tabSuffix,
} from "../platform/engine/engine-channels.ts";
import {
  type EngineEvents,
  engineEventMethods,
  type TabEvents,
  tabEventMethods,
} from "../platform/engine/engine-events.ts";
import { EngineCapabilities, NavigationState } from "../platform/engine/engine-messages.ts";
import { ENGINE_STAGE, type EngineStage } from "../platform/engine/engine-stage.ts";
import { ENGINE_STORAGES, type EngineStorages } from "../platform/engine/engine-storages.ts";
import { type TabHostApi, tabHostApiMethods } from "../platform/engine/tab-host-api.ts";
import { linkedMessengers } from "../platform/message-link.ts";
import { serveService } from "../platform/remote-service.ts";
import { EngineHost } from "./engine-host.ts";

export const testCapabilities = new EngineCapabilities({
  engineName: "test",
  engineVersion: "156.0.1",
  extensions: true,
  resourceSniffing: true,
  forceDark: true,
  blockImages: true,
  desktopMode: true,
  textZoom: true,
  wifiOnlyDownload: true,
  siteIconBitmaps: true,
  sniffBits: 3,
});

/**
 * The engine's end of the channels for tests: it answers every call, writes it down and sends the events that a
 * test wants.
 */
export class FakeEngine {
  /** "createTab(null, false)", "5.reload()" … in the order in which they came. */
  readonly calls: string[] = [];
  /** The calls that concern cookies and what else sites keep. */
  readonly storages: string[] = [];
  readonly events: EngineEventSender<EngineEvents>;
  readonly host: EngineHost;
  /** Answers that a test gives instead of the usual ones. */
  readonly answers: Partial<EngineHandlers<EngineApi>> = {};
  readonly tabAnswers: Partial<EngineHandlers<TabHostApi>> = {};
  /** Whether pages can stand still while nobody needs them. */
  canRest = true;
  readonly #messenger;
  #lastTabId = 0n;

  constructor() {
    const [app, engine] = linkedMessengers();
    this.#messenger = engine;
    this.events = engineEventSender<EngineEvents>(engine, "EngineEvents", engineEventMethods);
    const usual: Partial<EngineHandlers<EngineApi>> = {
      isOnline: () => true,
      capabilities: () => testCapabilities,
      createTab: () => this.#openTab(),
      captureThumbnail: () => null,
      startDownload: () => true,
      isMeteredNetwork: () => false,
      revokeMediaUrl: () => true,
    };
    serveEngineGroup(engine, "EngineApi", engineApiMethods, this.#recorded("", engineApiMethods, usual, this.answers));
    serveService<EngineStage>(engine, ENGINE_STAGE, {
      cover: async () => {},
      rest: async (id) => {
        this.calls.push(`rest(${id})`);
        return this.canRest;
      },
      resume: async (id) => void this.calls.push(`resume(${id})`),
    });
    serveService<EngineStorages>(engine, ENGINE_STORAGES, {
      use: async (storage) => void this.storages.push(`use ${storage}`),
      hasDrafts: async () => false,
      has: async (storage) => this.storages.includes(`use ${storage}`),
      remove: async (storage) => void this.storages.push(`remove ${storage}`),
    });
    this.host = EngineHost.start(app);
  }

  tabEvents(id: bigint): EngineEventSender<TabEvents> {
    return engineEventSender<TabEvents>(this.#messenger, "TabEvents", tabEventMethods, tabSuffix(id));
  }

  /** Reports what a tab shows; the other fields keep their first values. */
  async show(id: bigint, state: Partial<NavigationState>): Promise<void> {
    await this.tabEvents(id).onStateChanged(new NavigationState({ ...NavigationState.empty, ...state }));
  }

  /** Reports a page from its start until it has loaded, or has failed to. */
  async load(id: bigint, state: { url: string; title?: string }, errorCode?: number): Promise<void> {
    await this.show(id, { ...state, title: "", loading: true });
    await this.show(id, state);
    if (errorCode === undefined) await this.tabEvents(id).onPageLoaded(state.url);
    else await this.tabEvents(id).onLoadError(state.url, errorCode);
  }

  /** The calls since the last time, without those that start with `ignored`. */
  takeCalls(ignored = "-"): string[] {
    return this.calls.splice(0).filter((call) => !call.startsWith(ignored));
  }

  #openTab(): bigint {
    const id = ++this.#lastTabId;
    const usual: Partial<EngineHandlers<TabHostApi>> = {
      closePage: () => false,
      setHostBridge: () => true,
      evaluateJavascript: () => "null",
    };
    const handlers = this.#recorded(`${id}.`, tabHostApiMethods, usual, this.tabAnswers);
    serveEngineGroup(this.#messenger, "TabHostApi", tabHostApiMethods, handlers, tabSuffix(id));
    return id;
  }

  #recorded<T extends object>(prefix: string, methods: T, usual: object, answers: object): object {
    const answerOf = (name: string) => Reflect.get(answers, name) ?? Reflect.get(usual, name);
    const handler =
      (name: string) =>
      (...args: unknown[]) => {
        this.calls.push(`${prefix}${name}(${args.map(String).join(", ")})`);
        return answerOf(name)?.(...args);
      };
    return Object.fromEntries(Object.keys(methods).map((name) => [name, handler(name)]));
  }
}
