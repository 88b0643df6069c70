import assert from "node:assert/strict";
import { test } from "node:test";
import { fileInDir } from "../base/file-in-dir.ts";
import type { HttpRequest, HttpResponse } from "../platform/http.ts";
import { openTestPlatform } from "../platform/test-platform.node.ts";
import { FakeClock } from "../toolkit/fake-clock.ts";
import { readRemoteConfig } from "./remote-config.ts";
import { buildUploadUrl, fallbackDomains, ReportDomainManager } from "./report-domain-manager.ts";

const urls: [domain: string, start: string][] = [
  ["https://a.example:443/x/", "https://a.example/x"],
  ["a.example", "https://a.example"],
  ["http://a.example:8080", "http://a.example:8080"],
  ["http://a.example:443/", "http://a.example:443"],
];
for (const [domain, start] of urls) {
  test(`events for ${domain} go to ${start}`, () => {
    assert.equal(buildUploadUrl(domain, "ABCD-123"), `${start}/api/eventTracking/batchReport.json?appId=ABCD-123`);
  });
}

const fallback = { salt: "salt", label: "r", domain: "own.example" };

const runs: [what: string, times: Record<string, number>, chosen: string][] = [
  ["the fastest server", { a: 300, b: 100, c: 200 }, "https://b.example"],
  ["a name of the day when none answers in time", { a: 6_000, day: 50 }, "day"],
  ["the first one when nothing answers", {}, "https://a.example"],
];
for (const [what, times, chosen] of runs) {
  test(`reports go to ${what}`, async (t) => {
    const { files, directories } = openTestPlatform(t);
    const clock = new FakeClock();
    const [, today] = fallbackDomains(fallback, clock.now());
    const send = async ({ url }: HttpRequest, signal?: AbortSignal) => {
      const ms = times[url === today ? "day" : url.slice(8, 9)];
      return new Promise<HttpResponse>((resolve, reject) => {
        signal?.addEventListener("abort", reject);
        if (ms === undefined) reject(new Error("unreachable"));
        else clock.after(ms, () => resolve({ status: 200, bytes: async () => new Uint8Array() } as HttpResponse));
      });
    };
    const options = { http: { send }, files, clock, directory: directories.documents };
    let url = "";
    const onChosen = (to: string) => {
      url = to;
    };
    const account = { appId: "ABCD-123", hasKey: true, fallback };
    const domains = ["a", "b", "c"].map((name) => `https://${name}.example`);
    const run = new ReportDomainManager({ ...options, account, onChosen }).runSpeedTest(domains);
    await clock.advance(10_000);
    await run;
    assert.equal(url, buildUploadUrl(chosen === "day" ? today! : chosen, "ABCD-123"));
    const cached = await files.readText(fileInDir(directories.documents, "vexel_domains_cache.json"));
    assert.deepEqual(JSON.parse(cached!), domains);
  });
}

const configs: [json: unknown, expected: unknown][] = [
  [[" a ", ""], { domains: ["a"], events: null, signature: null }],
  [
    { domainList: "a", enabled_event_types: [" "], signKey: " ", eventSignature: { hmacKey: "k", version: 3 } },
    { domains: [], events: [], signature: { key: "k", version: null } },
  ],
  [
    { eventList: [], eventSigKey: 1, event_sig_key: "top", eventSignature: { key: "k", version: "3" } },
    { domains: [], events: null, signature: { key: "top", version: "3" } },
  ],
];
for (const [json, expected] of configs) {
  test(`a configuration of ${JSON.stringify(json)}`, () => {
    assert.deepEqual(readRemoteConfig(JSON.stringify(json)), expected);
  });
}
