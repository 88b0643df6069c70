/**
 * How long the app waits for a small answer of its host while a worker there downloads a large file and the
 * page animates; beside the same calls in peace.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { chromium, type Page } from "@playwright/test";
import type { Files } from "../src/platform/files.ts";
import { MessageLink } from "../src/platform/message-link.ts";
import { remoteService } from "../src/platform/remote-service.ts";
import { buildApp } from "./built-app.node.ts";
import type { FileServer } from "./file-server.node.ts";
import { type Measure, percentile } from "./measure.ts";

const SIZE = 1024 ** 3;
/** Downloads and peace take turns, so that whatever else the machine does meets both. */
const ROUNDS = 5;
const PEACE_MS = 1500;
const PAUSE_MS = 5;

export default async function bench(): Promise<Measure[]> {
  await buildApp();
  const folder = await mkdtemp(path.join(tmpdir(), "nimbrel-bench-"));
  const server = fork(path.join(import.meta.dirname, "file-server.node.ts"));
  const host = fork(path.join(import.meta.dirname, "downloading-host.node.ts"), {
    env: {
      ...process.env,
      NIMBREL_PORT: "0",
      NIMBREL_DATA: path.join(folder, "data"),
      NIMBREL_KEYS: path.join(folder, "keys"),
      NIMBREL_WINDOW: "off",
    },
  });
  const browser = await chromium.launch({
    executablePath: process.env.NIMBREL_CHROMIUM || "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  try {
    const [[files], [address]] = await Promise.all([once(server, "message"), once(host, "message")]);
    const page = await browser.newPage({ viewport: { width: 412, height: 900 } });
    await openApp(page, address);
    const call = await frameOf((files) => files.info(path.join(folder, "data", "support")));

    const inPeace: number[] = [];
    const meanwhile: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      inPeace.push(...(await measureCalls(page, call, setTimeout(PEACE_MS))));
      const downloaded = once(host, "message");
      host.send((files as FileServer).plain + SIZE);
      meanwhile.push(...(await measureCalls(page, call, downloaded)));
      const [bytes] = await downloaded;
      if (bytes !== SIZE) throw new Error(`only ${bytes} bytes were downloaded`);
    }
    const usual = percentile(inPeace, 0.95);
    return [
      { what: "in peace, 95 % within", value: usual, unit: "ms" },
      { what: "during downloads, 50 % within", value: percentile(meanwhile, 0.5), unit: "ms" },
      {
        what: "during downloads, 95 % within",
        value: percentile(meanwhile, 0.95),
        unit: "ms",
        // On a machine that is too busy for that by itself, the download may double it.
        goal: { atMost: Math.max(10, 2 * usual) },
      },
    ];
  } finally {
    await browser.close();
    const ended = once(host, "exit");
    host.send("stop");
    await ended;
    server.kill();
    await rm(folder, { recursive: true, force: true });
  }
}

/** Opens the app with something that moves in every frame, and keeps hold of the socket for its calls. */
async function openApp(page: Page, address: string): Promise<void> {
  await page.addInitScript(() => {
    globalThis.WebSocket = class extends WebSocket {
      constructor(url: string | URL) {
        super(url);
        if (String(url).endsWith("/calls")) Object.assign(globalThis, { benchSocket: this });
      }
    };
  });
  await page.goto(address);
  await page.waitForFunction(() => document.getElementById("app")?.childElementCount);
  await page.evaluate(() => {
    const boxes = Array.from({ length: 50 }, () => document.body.appendChild(document.createElement("div")));
    const move = (now: number) => {
      for (const [index, { style }] of boxes.entries()) {
        style.cssText = `position: fixed; width: 40px; height: 40px; background: hsl(${index * 7} 80% 60%)`;
        style.transform = `translate(${190 + 180 * Math.sin(now / 700 + index)}px, ${index * 17}px)`;
      }
      requestAnimationFrame(move);
    };
    requestAnimationFrame(move);
  });
}

/** What a call looks like on the socket. */
async function frameOf(call: (files: Files) => Promise<unknown>): Promise<number[]> {
  return new Promise((resolve) => {
    const link = new MessageLink((frame) => resolve([...frame]));
    void call(remoteService<Files>(link, "files"));
  });
}

/** Sends the same call again and again until `end` settles; answers with the milliseconds that each took. */
async function measureCalls(page: Page, call: number[], end: Promise<unknown>): Promise<number[]> {
  const measured = page.evaluate(
    async ([bytes, pauseMs]) => {
      const socket = (globalThis as unknown as { benchSocket: WebSocket }).benchSocket;
      const frame = new Uint8Array(bytes);
      const times: number[] = [];
      // Numbers that the app itself doesn't reach.
      for (let id = 0xf0000000; !Object.hasOwn(globalThis, "benchIsOver"); id++) {
        new DataView(frame.buffer).setUint32(1, id, true);
        const start = performance.now();
        const answered = new Promise<void>((resolve) => {
          socket.addEventListener("message", function listen({ data }) {
            if (typeof data === "string" || new DataView(data).getUint32(1, true) !== id) return;
            socket.removeEventListener("message", listen);
            resolve();
          });
        });
        socket.send(frame);
        await answered;
        times.push(performance.now() - start);
        await new Promise((resolve) => globalThis.setTimeout(resolve, pauseMs));
      }
      Reflect.deleteProperty(globalThis, "benchIsOver");
      return times;
    },
    [call, PAUSE_MS] as const,
  );
  await end;
  await page.evaluate(() => Object.assign(globalThis, { benchIsOver: true }));
  return measured;
}
