/*
 * Drives the coordinator through a fake engine and checks both the answer that a page gets back
 * and the exact words that the person was shown. `openPrompts` builds the setup: its screen notes
 * each question in `asked` and takes the next entry of `answers` as the reply. Requests enter
 * through `engine.events`, so the handlers that the coordinator installs on the engine host are
 * tested along with its decisions. Time moves only by `clock.advance`, which makes the flood limit
 * exact to the millisecond.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { appLocale } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import type { PromptScreen } from "../kit/overlays/prompt-screen.ts";
import {
  DownloadRequest,
  EngineCapabilities,
  JsDialog,
  type JsDialogKind,
  type WebPermission,
} from "../platform/engine/engine-messages.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import { FakeEngine, testCapabilities } from "../tabs/fake-engine.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { setLineSink } from "../toolkit/error-reporter.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import type { ContextKey, UiContext } from "../toolkit/ui-context.ts";
import { PagePromptCoordinator } from "./page-prompt-coordinator.ts";

/**
 * Two tabs, the first of them in front, and a person who gives the prepared answers in turn. A question that is taken
 * away before calls `withdraw`.
 */
async function openPrompts(t: TestContext, answers: unknown[] = [], withdraw = () => {}) {
  // The installed pack is shared by the tests here, and one of them switches a feature off in it,
  // so each setup starts from a default pack again.
  BrandPack.install(new BrandPack());
  const engine = new FakeEngine();
  const [front, other] = [await engine.host.createTab(), await engine.host.createTab()];
  const clock = new FakeClock();
  const asked: string[] = [];
  // Missing titles and empty texts are dropped from the note. Once `answers` is used up, `shift`
  // gives undefined, which counts as a dismissed question.
  const ask = async (...texts: unknown[]) => {
    asked.push(texts.filter(Boolean).join(" | "));
    return answers.shift();
  };
  // The coordinator takes the last route for its own question and passes it to `remove`, so there
  // must be at least one route here.
  const rootNavigator = { routes: [{}], remove: withdraw };
  const inFront = new ValueNotifier(front);
  const read = (key: ContextKey<unknown>) => (key === appLocale ? new Intl.Locale("en") : key.fallback());
  const screen: PromptScreen = {
    context: { mounted: true, read, rootNavigator } as unknown as UiContext,
    showMessage: async (message, title) => void (await ask(title, message)),
    // Only a real `true` is a yes; a dismissed dialog, undefined, becomes false.
    confirm: async (message, labels) => (await ask(labels?.title, message, labels?.confirmLabel)) === true,
    promptForText: (label, title, initialText) => ask(title, label, initialText) as Promise<string | undefined>,
    choose: (options, _, title) => ask(title, ...options.map(([, label]) => label)) as Promise<never>,
    showToast: (text, tone) => void asked.push(`${tone}: ${text}`),
  };
  const services = { engine: engine.host, settings: { meteredDownloadPrompt: true }, clock };
  const tabs = { currentTab: () => inFront.value, followTabs: inFront.subscribe };
  const coordinator = new PagePromptCoordinator({ ...services, ...tabs }, screen);
  t.after(() => coordinator.dispose());
  const raise = async (tab: BrowserTab, kind: JsDialogKind, url = "https://site.example/a") => {
    const result = await engine.events.onJsDialog(tab.id, new JsDialog({ kind, url, message: "Hi", defaultText: "x" }));
    return [result!.confirmed, result!.text];
  };
  return { engine, coordinator, clock, asked, front, other, inFront, raise, services, screen };
}

/**
 * An empty text in a prompt is still an answer and confirms, while undefined cancels. An alert is
 * confirmed once it closes, whatever comes back. For `beforeUnload` the page's own "Hi" must not
 * appear.
 */
const dialogs: [kind: JsDialogKind, answer: unknown, expected: [boolean, string], asked: string][] = [
  ["alert", undefined, [true, ""], "site.example says | Hi"],
  ["confirm", true, [true, ""], "site.example says | Hi"],
  ["confirm", undefined, [false, ""], "site.example says | Hi"],
  ["prompt", "", [true, ""], "site.example says | Hi | x"],
  ["prompt", undefined, [false, ""], "site.example says | Hi | x"],
  ["beforeUnload", true, [true, ""], "Leave site? | Changes you made may not be saved. | Leave"],
];
for (const [kind, answer, expected, question] of dialogs) {
  test(`a page's ${kind} answered with ${JSON.stringify(answer)}`, async (t) => {
    const { front, raise, asked } = await openPrompts(t, [answer]);
    assert.deepEqual(await raise(front, kind), expected);
    assert.deepEqual(asked, [question]);
  });
}

test("only the tab in front may ask, three times in ten seconds", async (t) => {
  const { front, other, raise, asked, clock, coordinator } = await openPrompts(t);
  // The tab behind is refused before the flood check, so these five neither show anything nor
  // count.
  for (let count = 0; count < 5; count++) assert.deepEqual(await raise(other, "alert"), [false, ""]);
  assert.deepEqual(asked, []);
  for (let count = 0; count < 3; count++) assert.deepEqual(await raise(front, "alert", "about:blank"), [true, ""]);
  // `about:blank` has no host to name, so the title falls back to general words.
  assert.equal(asked[0], "This page says | Hi");
  // The limit includes its edge: the three dialogs are now exactly 10,000 ms old and still count,
  // so the next is refused. That refusal is noted as well.
  await clock.advance(10_000);
  assert.deepEqual(await raise(front, "alert"), [false, ""]);
  // At 10,001 ms the first three drop out and only the refused one remains, 1 of 3, so the page
  // may ask again.
  await clock.advance(1);
  assert.deepEqual(await raise(front, "alert"), [true, ""]);
  assert.equal(asked.length, 4);
  coordinator.dispose();
  // With its handlers gone the coordinator has no say. The engine host answers by itself and
  // confirms an alert even from the tab behind.
  assert.deepEqual(await raise(other, "alert"), [true, ""]);
});

type Prompts = Awaited<ReturnType<typeof openPrompts>>;
/**
 * Each entry sets off a different one of the two subscriptions that an open question holds: the
 * tab in front, and the state of the asking tab.
 */
const departures: [what: string, leave: (prompts: Prompts) => unknown][] = [
  ["another tab comes in front", ({ inFront, other }) => Object.assign(inFront, { value: other })],
  ["another site takes its place", ({ engine, front }) => engine.show(front.id, { url: "https://bank.example/" })],
];
for (const [what, leave] of departures) {
  test(`a page's question goes when ${what}, for which it would seem to speak`, async (t) => {
    // The prepared answer is a promise that stays pending, so the question is open until the
    // coordinator removes its route. That calls `withdraw`, which resolves it with undefined, a
    // cancelled prompt.
    const { promise, resolve } = Promise.withResolvers<void>();
    const prompts = await openPrompts(t, [promise], () => resolve());
    const { engine, front, raise, asked } = prompts;
    const answer = raise(front, "prompt");
    // Going from `/a` to `/b` keeps the origin, and only the origin is compared, so the question
    // must stay.
    await engine.show(front.id, { url: "https://site.example/b" });
    assert.equal(asked.length, 1);
    // An answer that had already settled would win this race, as it comes first; "open" shows that
    // it is still pending.
    assert.equal(await Promise.race([answer, "open"]), "open");
    await leave(prompts);
    assert.deepEqual(await answer, [false, ""]);
  });
}

test("a page that never stops asking can be left", async (t) => {
  const { front, raise } = await openPrompts(t, [false, false, false, true]);
  // Three questions use up the limit and the last two are refused unasked, which leaves `true` for
  // the `beforeUnload` dialog, the one kind that skips the flood check.
  for (let count = 0; count < 5; count++) assert.deepEqual(await raise(front, "confirm"), [false, ""]);
  assert.deepEqual(await raise(front, "beforeUnload"), [true, ""]);
});

test("a site learns or uses only what the person allows it", async (t) => {
  const { engine, front, other, asked } = await openPrompts(t, [true, false]);
  const request = (tab: BrowserTab, permission: WebPermission) =>
    engine.events.onPermissionRequest(tab.id, "https://site.example", permission);
  assert.equal(await request(front, "geolocation"), true);
  assert.equal(await request(front, "cameraAndMicrophone"), false);
  assert.equal(await request(other, "camera"), false);
  // The coordinator reads the current pack at each request, so this takes effect at once. Like the
  // tab behind, a switched-off feature is refused without a question, hence only two entries in
  // `asked`.
  BrandPack.install(new BrandPack({ features: new Map([["site_permission_prompts", false]]) }));
  assert.equal(await request(front, "geolocation"), false);
  assert.deepEqual(asked, [
    "site.example wants to know your location | Allow",
    "site.example wants to use your camera and microphone | Allow",
  ]);
});

test("a form leaves a secure page without encryption only if the person in front of it says so", async (t) => {
  const { engine, front, other, asked } = await openPrompts(t, [true, undefined]);
  const request = (tab: BrowserTab) => engine.events.onInsecureForm(tab.id, "http://shop.example/order");
  // The requests run one after another, so the answers are used in order: yes, then dismissed. The
  // third never asks.
  assert.deepEqual([await request(front), await request(front), await request(other)], [true, false, false]);
  const question = "What you entered goes to shop.example without encryption. Others on the network could read it.";
  assert.deepEqual(asked, Array(2).fill(`Send unprotected? | ${question} | Send`));
});

interface DownloadCase {
  /**
   * In bytes; -1 means that the size is unknown, and 400 MiB is used when it is left out.
   */
  readonly size?: number;
  readonly answer: unknown;
  readonly metered?: boolean;
  /**
   * Whether the engine can hold a download back until there is Wi-Fi.
   */
  readonly canWait?: boolean;
  readonly refuses?: boolean;
}
const MIB = 1024 * 1024;
const small = "Download file | a.zip (400 MB)\nfrom files.example | Download";
const large = `"a.zip" is 600 MB and you are on mobile data | Wait for Wi-Fi (recommended) | Download now using mobile data`;
const unknown = large.replace("is 600 MB", "has an unknown size");
/**
 * `answer: true` confirms the plain question but picks waiting for Wi-Fi in the large one. On
 * mobile data 400 MB gets the plain question and 600 MB the choice; an unknown size is treated as
 * large, unless the engine can't wait. The flag after `startDownload` is its `wifiOnly` argument.
 */
const downloads: [what: string, options: DownloadCase, call: string, asked: string[]][] = [
  ["wanted", { answer: true }, "startDownload false", [small, "normal: Downloading a.zip"]],
  ["not wanted", { answer: false }, "cancelDownload", [small]],
  [
    "the engine can't",
    { answer: true, refuses: true },
    "startDownload false",
    [small, "error: Couldn't download a.zip"],
  ],
  [
    "small, on mobile data",
    { answer: true, metered: true },
    "startDownload false",
    [small, "normal: Downloading a.zip"],
  ],
  [
    "large, for later",
    { size: 600 * MIB, answer: true, metered: true },
    "startDownload true",
    [large, `normal: "a.zip" will start downloading once you are on Wi-Fi`],
  ],
  [
    "without a size, on mobile data",
    { size: -1, answer: true, metered: true },
    "startDownload true",
    [unknown, `normal: "a.zip" will start downloading once you are on Wi-Fi`],
  ],
  ["large, dismissed", { size: 600 * MIB, answer: undefined, metered: true }, "cancelDownload", [large]],
  [
    "without a size, and the engine can't wait",
    { size: -1, answer: true, metered: true, canWait: false },
    "startDownload false",
    ["Download file | a.zip\nfrom files.example | Download", "normal: Downloading a.zip"],
  ],
];
for (const [
  what,
  { size = 400 * MIB, answer, metered = false, canWait = true, refuses },
  call,
  expected,
] of downloads) {
  test(`a download: ${what}`, async (t) => {
    const { engine, front, asked } = await openPrompts(t, [answer]);
    // Keeps log lines out of the test output; the former sink is put back afterwards because it is
    // shared.
    const lines = setLineSink(() => {});
    t.after(() => setLineSink(lines));
    const calls: string[] = [];
    Object.assign(engine.answers, {
      isMeteredNetwork: () => metered,
      capabilities: () => new EngineCapabilities({ ...testCapabilities, wifiOnlyDownload: canWait }),
      cancelDownload: () => void calls.push("cancelDownload"),
      startDownload: (_: DownloadRequest, wifiOnly: boolean) => {
        // Noted before the throw, so a refused download still shows which call was tried.
        calls.push(`startDownload ${wifiOnly}`);
        if (refuses) throw new Error("no room");
        return true;
      },
    });
    const request = { url: "https://files.example/a.zip", userAgent: "", contentDisposition: "", mimeType: "" };
    await engine.events.onDownloadRequested(
      front.id,
      new DownloadRequest({ ...request, contentLength: size, fileName: "a.zip" }),
    );
    // The listener hands its promise to `logFailure`, so the event may return before the question
    // and the download are done. These turns of the event loop let them finish.
    for (let turn = 0; turn < 30; turn++) await new Promise(setImmediate);
    assert.deepEqual(calls, [call]);
    assert.deepEqual(asked, expected);
  });
}
