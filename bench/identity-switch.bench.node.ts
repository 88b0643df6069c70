/** From the choice of another identity to the first picture of the page that is shown, beside a plain reload. */
import { servePages, TestEngine } from "../host/engine/test-engine.node.ts";
import { encodeViewMessage, readPicture } from "../src/platform/engine/view/view-messages.ts";
import { packZip } from "../src/platform/zip-archive.node.ts";
import { type Measure, percentile, timed } from "./measure.ts";

const ROUNDS = 12;
const WARM_UP = 2;
/** A picture of text is far larger than that of an empty page. */
const TEXT_BYTES = 30_000;

const manifest = JSON.stringify({ manifest_version: 3, name: "Search", version: "1" });

export default async function bench(): Promise<Measure[]> {
  // The site reads this at each request, so a change counts from the next load on and leaves the
  // page already shown as it is.
  let text = "";
  const site = await servePages({
    "/": (_, response) => {
      response.writeHead(200, { "content-type": "text/html" });
      response.end(`<!doctype html><meta name="viewport" content="width=device-width">${text}`);
    },
  });
  const engine = await TestEngine.start();
  try {
    const app = engine.openApp();
    await app.api.installExtensionZip("search", packZip({ "manifest.json": manifest }));
    app.frames.send(encodeViewMessage({ type: "view", width: 400, height: 800, pixelRatio: 1, visible: true }));
    // Polls until a picture of the wanted kind has come. The splice empties the queue, so a later
    // call can't take an old picture for a new one, and each picture that is looked at is answered
    // with "taken".
    const shown = async (hasText: boolean) => {
      for (;;) {
        for (const message of app.frames.sent.splice(0)) {
          const picture = readPicture(message);
          if (!picture) continue;
          app.frames.send(encodeViewMessage({ type: "taken", picture: picture.number }));
          // The size is compared first, then its outcome with hasText: 40,000 bytes end the wait
          // for text, 5,000 the wait for the empty page.
          if (picture.bytes.length > TEXT_BYTES === hasText) return;
        }
        await new Promise((resolve) => setTimeout(resolve, 1));
      }
    };
    const tab = await app.openTab(`${site.origin}/`);
    await app.api.showTab(tab.id);
    const times = { reload: [] as number[], change: [] as number[] };
    for (let round = 0; round < ROUNDS + WARM_UP; round++) {
      // Another 64-digit hex name in each round: round 10 gives 63 zeros and an "a".
      const identity = round.toString(16).padStart(64, "0");
      for (const [kind, act] of [
        ["reload", () => tab.api.reload()],
        // One that has never been used: its Chromium has to start.
        ["change", () => app.storages.use(identity)],
      ] as const) {
        // Both kinds start from an empty page that has been drawn. Without it, a picture of the
        // text from the measurement before could end the next one at once.
        text = "";
        await Promise.all([tab.load(`${site.origin}/`), shown(false)]);
        // Set only after the empty page is shown, so the first large picture must come from the
        // load that act causes.
        text = "<p>Some text that fills its line.".repeat(100);
        const time = await timed(() => Promise.all([act(), shown(true)]));
        if (round >= WARM_UP) times[kind].push(time);
      }
    }
    await app.close();
    const [reload, change] = [percentile(times.reload, 0.5), percentile(times.change, 0.5)];
    return [
      { what: "a page with another identity", value: change, unit: "ms" },
      { what: "more than a reload takes", value: change - reload, unit: "ms", goal: { atMost: 1000 } },
    ];
  } finally {
    await engine.stop();
    site.close();
  }
}
