/*
 * Opens two links over one fake socket and records what is sent and what each listener hears. The
 * links share a module-wide stack, so opening the second silences the first until the second is
 * disposed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ViewLink, type ViewListener } from "./view-link.ts";
import { decodeViewMessage, encodeViewMessage, type ViewRequest } from "./view-messages.ts";

test("a view that another one has covered is silent, and is back with its size when that has gone", () => {
  const sent: string[] = [];
  const heard: string[] = [];
  const listeners = new Set<(message: Uint8Array) => void>();
  const frames = {
    isBehind: false,
    send(message: Uint8Array) {
      const request = decodeViewMessage<ViewRequest>(message);
      sent.push(request.type === "view" ? `${request.width} ${request.visible}` : request.type);
    },
    listen(listener: (message: Uint8Array) => void) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
  const open = (name: string) => {
    const listener: Partial<ViewListener> = {
      leave: () => heard.push(name),
      currentChanged: (isCurrent) => heard.push(`${name} ${isCurrent}`),
    };
    return new ViewLink(frames, listener as ViewListener);
  };
  const place = { type: "view", height: 1, pixelRatio: 1 } as const;

  const lower = open("lower");
  lower.send({ ...place, width: 1, visible: true });
  const upper = open("upper");
  upper.send({ ...place, width: 2, visible: true });
  // The page with the lower view is hidden, and seen again while the upper one leaves.
  lower.send({ ...place, width: 1, visible: false });
  // Both links are handed this message, but the covered one drops it, so "upper" is heard once and
  // "lower" not at all.
  for (const listener of listeners) listener(encodeViewMessage({ type: "leave", backwards: false }));
  // The covered link just stores this view in place of the hidden one. Disposing the upper link
  // sends it, hence "3 true" and no "1 false".
  lower.send({ ...place, width: 3, visible: true });
  upper.dispose();
  assert.deepEqual(sent, ["1 true", "2 true", "3 true"]);
  assert.deepEqual(heard, ["lower true", "lower false", "upper true", "upper", "lower true"]);
});
