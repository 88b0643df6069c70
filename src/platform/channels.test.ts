import assert from "node:assert/strict";
import { test } from "node:test";
import { linkedMessengers } from "./message-link.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import { remoteService, serveService } from "./remote-service.ts";
import { StandardCodec } from "./standard-codec.ts";

interface Notes {
  echo(value: unknown): Promise<unknown>;
  fail(code: string): Promise<void>;
  missing(): Promise<void>;
}

function openNotes() {
  const [page, host] = linkedMessengers();
  serveService<Pick<Notes, "echo" | "fail">>(host, "notes", {
    echo: async (value) => value,
    fail: async (code) => {
      throw new PlatformCallError(code, "no such note", { id: 7n });
    },
  });
  return { notes: remoteService<Notes>(page, "notes"), page };
}

const values: [what: string, value: unknown][] = [
  ["an integer beyond 2^53", 7212345678901234567n],
  ["a real that looks like an integer", 3],
  ["a text with a BOM, an emoji and a NUL", "\ufeff🦊\0"],
  ["sizes around the length marks", [253, 254, 255, 65535, 65536].map((length) => "x".repeat(length))],
  ["a real behind an odd number of bytes", ["a", 0.1, "bc", -0, Number.NaN]],
  ["records inside lists", [{ id: 1n, tags: [], bytes: new Uint8Array([1, 2, 3]), none: null }]],
  ["a key that names the prototype", JSON.parse('{"__proto__": 1}')],
];
for (const [what, value] of values) {
  test(`${what} comes back as it was sent`, async () => {
    assert.deepStrictEqual(await openNotes().notes.echo(value), value);
  });
}

test("errors keep their code and details, and unknown methods are told apart", async () => {
  const { notes, page } = openNotes();
  await assert.rejects(notes.fail("notFound"), { name: "PlatformCallError", code: "notFound", details: { id: 7n } });
  await assert.rejects(notes.missing(), { name: "MissingHandlerError" });
  const inherited = remoteService<{ toString(): Promise<unknown>; constructor(): Promise<unknown> }>(page, "notes");
  await assert.rejects(inherited.constructor(), { name: "MissingHandlerError" });
});

test("a connection that ends fails the calls that wait and all later ones", async () => {
  const [page, host] = linkedMessengers();
  host.setHandler("slow", () => new Promise(() => {}));
  const waiting = page.send("slow", null);
  page.close("the host has ended");
  await assert.rejects(waiting, { code: "closed", message: "the host has ended" });
  await assert.rejects(page.send("slow", null), { code: "closed" });
});

test("bytes that are cut short are refused", () => {
  const codec = new StandardCodec();
  const message = codec.encode(["text", 5n])!;
  for (let length = 1; length < message.length; length++) {
    assert.throws(() => codec.decode(message.subarray(0, length)), /Message corrupted/);
  }
});
