import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setErrorSink } from "../toolkit/error-reporter.ts";
import { NodeBackgroundWorkers } from "./background-workers.node.ts";
import { remoteService } from "./remote-service.ts";
import type { EchoCalls } from "./test-echo.worker.ts";
import { openTestPlatform } from "./test-platform.node.ts";

const testWorkers = { echo: new URL("./test-echo.worker.ts", import.meta.url) };

async function startEcho(t: TestContext, options?: unknown, workers = new NodeBackgroundWorkers(testWorkers)) {
  const worker = await workers.start("echo", options);
  t.after(() => workers.stopAll());
  return { worker, echo: remoteService<EchoCalls>(worker.messenger, "echo") };
}

/** Collects what is reported instead of printing it. */
function catchReports(t: TestContext): string[] {
  const reports: string[] = [];
  const previous = setErrorSink((error, where) =>
    reports.push(`${where}: ${error instanceof Error ? error.message : error}`),
  );
  t.after(() => {
    setErrorSink(previous);
  });
  return reports;
}

test("large messages arrive whole, and what was sent before the start too", async (t) => {
  const { echo } = await startEcho(t);
  const bytes = new Uint8Array(20_000_000).fill(7);
  bytes[19_999_999] = 8;
  const answer = await echo.reply(bytes);
  assert.equal(Buffer.compare(answer, bytes), 0);
  assert.equal(bytes.length, 20_000_000, "the caller still has its bytes");
});

test("a worker has files and HTTP of its own, and finishes before it stops", async (t) => {
  const server = createServer((_, response) => response.end("from the server")).listen(0, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  const names = { "api.example": `127.0.0.1:${(server.address() as AddressInfo).port}` };
  const { folder, files } = openTestPlatform(t);
  const [answer, lastWords] = [join(folder, "answer"), join(folder, "last-words")];
  const { worker, echo } = await startEcho(
    t,
    { lastWords },
    new NodeBackgroundWorkers(testWorkers, { http: { names } }),
  );
  await echo.download("http://api.example/", answer);
  await worker.stop();
  assert.equal(await worker.ended, null);
  assert.deepEqual([await files.readText(answer), await files.readText(lastWords)], ["from the server", "done"]);
});

test("nobody waits for the thread of a worker that has finished", { timeout: 30_000 }, async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "nimbrel-test-"));
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  const release = () => closeSync(openSync(pipe, "r+"));
  t.after(async () => {
    release();
    await rm(folder, { recursive: true });
  });
  const { worker, echo } = await startEcho(t);
  await echo.waitForWriter(pipe);
  await worker.stop();
  release();
  assert.equal(await worker.ended, null);
});

test("a worker that can't start is reported, and its calls fail", async (t) => {
  const reports = catchReports(t);
  const { worker, echo } = await startEcho(t, { failure: "no such database" });
  await assert.rejects(echo.reply(new Uint8Array(1)), { code: "closed", message: /no such database/ });
  assert.equal(await worker.ended, "no such database");
  await assert.rejects(echo.reply(new Uint8Array(1)), { code: "closed" });
  assert.deepEqual(reports, ['worker "echo": no such database']);
});

test("an error beside the calls ends no worker; its death is told, and another can start", async (t) => {
  const reports = catchReports(t);
  const { worker, echo } = await startEcho(t);
  await echo.failLater();
  assert.equal((await echo.reply(new Uint8Array(3))).length, 3);
  await assert.rejects(echo.die(), { code: "closed" });
  assert.equal(await worker.ended, "exit code 5");
  assert.deepEqual(reports, ['worker "echo": exit code 5']);
  const { echo: next } = await startEcho(t);
  assert.equal((await next.reply(new Uint8Array(3))).length, 3);
});
