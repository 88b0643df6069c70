/*
 * Times calls to the app's files service from inside a browser page, on the socket that the app
 * itself has opened. openApp comes first, since it catches that socket; frameOf records the bytes
 * of one call without sending them, and measureCalls replays these bytes under a new number each
 * time.
 */
import type { Page } from "@playwright/test";
import type { Files } from "../src/platform/files.ts";
import { MessageLink } from "../src/platform/message-link.ts";
import { remoteService } from "../src/platform/remote-service.ts";

const PAUSE_MS = 5;

/** Opens the app with something that moves in every frame, and keeps hold of the socket for its calls. */
export async function openApp(page: Page, address: string): Promise<void> {
  // Has to precede the navigation: the app must find the replaced WebSocket when its own scripts
  // run.
  await page.addInitScript(() => {
    globalThis.WebSocket = class extends WebSocket {
      constructor(url: string | URL) {
        super(url);
        if (String(url).endsWith("/calls")) Object.assign(globalThis, { benchSocket: this });
      }
    };
  });
  await page.goto(address);
  // An absent element gives undefined and an empty one 0, so this waits until the app has rendered
  // something.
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
export async function frameOf(call: (files: Files) => Promise<unknown>): Promise<number[]> {
  return new Promise((resolve) => {
    // Nothing answers this link, so the call stays pending; its first frame settles the promise,
    // and later ones would change nothing.
    const link = new MessageLink((frame) => resolve([...frame]));
    void call(remoteService<Files>(link, "files"));
  });
}

/** Sends the same call again and again until `end` settles; answers with the milliseconds that each took. */
export async function measureCalls(page: Page, call: number[], end: Promise<unknown>): Promise<number[]> {
  // Not awaited yet, so that the loop in the page runs while `end` is still pending.
  const measured = page.evaluate(
    async ([bytes, pauseMs]) => {
      const socket = (globalThis as unknown as { benchSocket: WebSocket }).benchSocket;
      const frame = new Uint8Array(bytes);
      const times: number[] = [];
      // Numbers that the app itself doesn't reach.
      for (let id = 0xf0000000; !Object.hasOwn(globalThis, "benchIsOver"); id++) {
        // The call's number fills bytes 1 to 4, little-endian; the answer carries it at the same
        // place.
        new DataView(frame.buffer).setUint32(1, id, true);
        const start = performance.now();
        const answered = new Promise<void>((resolve) => {
          socket.addEventListener("message", function listen({ data }) {
            // Text messages and answers to the app's own calls pass by. DataView takes only an
            // ArrayBuffer, so this depends on the socket's binaryType.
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
      // Without this, a second measurement in the same page would end before its first call.
      Reflect.deleteProperty(globalThis, "benchIsOver");
      return times;
    },
    [call, PAUSE_MS] as const,
  );
  await end;
  // The loop looks at the flag between calls, so the one under way is still answered and counted.
  await page.evaluate(() => Object.assign(globalThis, { benchIsOver: true }));
  return measured;
}
