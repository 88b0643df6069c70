/**
 * What a member's points cost those who only browse: a new tab beside one whose tiles say nothing of them, both signed
 * in. And how smoothly 5,000 messages are flung, beside a plain page.
 */
import type { Browser, Page } from "@playwright/test";
import { TestCloud } from "../cloud/test-cloud.node.ts";
import { AppHost } from "../e2e/app.ts";
import buildApp from "../e2e/build-app.ts";
import { launchBrowser } from "../e2e/launch-browser.ts";
import { flingWhile, openPage, plainPage } from "./fling.ts";
import { type Measure, percentile } from "./measure.ts";
import { openTab, watchPage } from "./opened-tab.ts";

const ROUNDS = 30;
const WARM_UP = 4;
const MESSAGES = 5000;
/** Pixels a second. */
const SPEED = 8000;
/**
 * At 8000 pixels a second this passes 20,000 pixels. The list is flung three times without going
 * back, 60,000 in all, so it has to be longer than that.
 */
const FLING_MS = 2500;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const cloud = await TestCloud.start();
  // Uneven on purpose of the layout: the text is repeated one to four times, so rows differ in
  // height, and messages 0, 3, 6 and so on are unread.
  const items = Array.from({ length: MESSAGES }, (_, i) => ({
    id: String(i),
    title: `Message ${i}`,
    body: "Delivered, and yours for good. ".repeat(1 + (i % 4)),
    read: i % 3 > 0,
    created_at: "2027-01-14T20:12:00Z",
  }));
  // Despite its name, the call here gives an answer with a body: the whole list of messages at
  // once.
  cloud.fail("/api/v1/member/messages", { body: JSON.stringify({ items }) });
  cloud.fail("/feed/preview", { status: 404 });
  const settings = { NIMBREL_CLOUD: cloud.place.folder };
  const hosts = [await AppHost.start(settings), await AppHost.start(settings)] as const;
  const browser = await launchBrowser();
  try {
    // The same tiles, with another one in place of the check-in.
    const shortcut = { id: "user:1", title: "Settings", target: "page:settings", origin: "user" };
    const edits = { removed: ["brand:page:checkin"], order: ["user:1"], added: [shortcut] };
    // The settings are changed while the host is stopped, and it reads them when it starts again.
    // Its page is opened only after that.
    await hosts[1].stop();
    hosts[1].changeSettings({ home_entry_edits: JSON.stringify(edits) });
    await hosts[1].startAgain();
    const [member, peer] = [await openApp(browser, hosts[0]), await openApp(browser, hosts[1])];
    const times = { member: [] as number[], peer: [] as number[] };
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      // In turns, so that whatever else the machine does meets both.
      for (const kind of round % 2 === 0 ? (["member", "peer"] as const) : (["peer", "member"] as const)) {
        const app = kind === "member" ? member : peer;
        // Both pages live in one browser, and one in the background may get no frames, which
        // openTab waits for.
        await app.bringToFront();
        const time = await openTab(app, "Tabs", "New tab");
        if (round >= WARM_UP) times[kind].push(time);
      }
    }
    const [withPoints, without] = [percentile(times.member, 0.5), percentile(times.peer, 0.5)];

    await openAccount(member);
    await member.getByRole("button", { name: "Messages" }).first().click();
    // Exact, since "Message 5" is also the beginning of "Message 50" and many more. Its presence
    // shows that the list is there to be flung.
    await member.getByText("Message 5", { exact: true }).waitFor();
    // The member's page is already open and filled, so this only adds the devtools session that a
    // fling needs.
    const list = await openPage(Promise.resolve(member), async () => {});
    const plain = await openPage(browser.newPage({ viewport: SCREEN }), (page) => page.setContent(plainPage()));
    // Only the frame rate matters here, so the watcher looks at nothing and ends at once.
    const fling = async (open: typeof list) =>
      (await flingWhile(open, SPEED, FLING_MS, () => Promise.resolve())).framesPerSecond;
    await fling(list);
    // The order is the same from both ends, so a steady drift cancels out: rates of 60, 59, 58 and
    // 57 give a mean of 58.5 for the list and for the plain page. The fling before this one warms
    // up the list.
    const rates = [await fling(plain), await fling(list), await fling(list), await fling(plain)] as const;
    const [messages, page] = [(rates[1] + rates[2]) / 2, (rates[0] + rates[3]) / 2];
    return [
      { what: "a new tab of a member", value: withPoints, unit: "ms" },
      { what: "beside one that shows no points", value: withPoints / without, unit: "×", goal: { atMost: 1.1 } },
      { what: `${MESSAGES} messages`, value: messages, unit: "frames a second" },
      { what: "beside a plain page", value: messages / page, unit: "×", goal: { atLeast: 0.95 } },
    ];
  } finally {
    await browser.close();
    for (const host of hosts) await host.dispose();
    await cloud.dispose();
  }
}

const SCREEN = { width: 412, height: 900 };

/** Signed in, on the home page. */
async function openApp(browser: Browser, host: AppHost): Promise<Page> {
  const app = await browser.newPage({ viewport: SCREEN });
  // Has to be registered before goto, as it takes effect with the next load; openTab later reads
  // what it has noted.
  await app.addInitScript(watchPage);
  await app.goto(host.address);
  await openAccount(app);
  await app.getByRole("button", { name: "Create an account in one tap" }).click();
  // By keys: a click right after the one that has opened a screen doesn't count.
  for (const name of ["Got it", "Skip for now", "Back"]) {
    await app.getByRole("button", { name }).last().press("Enter");
  }
  return app;
}

/**
 * Reached through the last button of the menu. It serves twice: in openApp before the account
 * exists, and in the bench to get to the messages.
 */
async function openAccount(app: Page): Promise<void> {
  await app.getByRole("button", { name: "Menu" }).click();
  await app.getByRole("dialog").getByRole("button").last().click();
}
