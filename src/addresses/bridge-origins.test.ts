/*
 * Checks how addresses become origins, which of them a registry keeps, and how section addresses
 * are built. The tables run through `originTextOf`, `parseAllowedOrigins` and `memberHubUrl`; the
 * registry test follows one label through two updates.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { memberHubUrl } from "./activity-section.ts";
import { BridgeOriginRegistry, originTextOf, parseAllowedOrigins } from "./bridge-origins.ts";

/**
 * The last two columns differ because an origin can be taken from any address with a host, but an
 * allowed one must be a bare http or https origin. A user name, path or query rules it out.
 */
const origins: [url: string, origin: string | null, asAllowed: string | undefined][] = [
  ["HTTPS://A.example:443/", "https://a.example", "https://a.example"],
  ["http://a.example:8080", "http://a.example:8080", "http://a.example:8080"],
  ["http://[::1]:80/", "http://[::1]", "http://[::1]"],
  ["http://me@a.example/", "http://a.example", undefined],
  ["http://a.example/page", "http://a.example", undefined],
  ["http://a.example/?q", "http://a.example", undefined],
  ["chrome-extension://ABC/x.html", "chrome-extension://abc", undefined],
  ["about:blank", null, undefined],
  ["http://a b/", null, undefined],
];
for (const [url, origin, asAllowed] of origins) {
  test(`the origin of ${url} is ${origin}`, () => {
    assert.equal(originTextOf(url), origin);
    assert.equal([...parseAllowedOrigins([url])][0], asAllowed);
  });
}

test("a registry knows the latest page of each label, and tells which ones have gone", () => {
  const gone: string[] = [];
  const registry = new BridgeOriginRegistry(["ai-search"], (origin) => gone.push(origin));
  // The first two addresses share a label, so the later one wins, with its host in lower case. The
  // third has a label that isn't allowed.
  registry.update(
    new Map([
      ["chrome-extension://old/", "ai-search"],
      ["chrome-extension://NEW/index.html", "ai-search"],
      ["chrome-extension://other/", "other"],
    ]),
  );
  assert.deepEqual([...registry.origins], ["chrome-extension://new"]);
  assert.equal(registry.labelForOrigin("chrome-extension://new/any.html"), "ai-search");
  // An empty update removes everything. Only "new" is reported as gone, since "old" lost its label
  // before it was ever stored.
  registry.update(new Map());
  assert.deepEqual([registry.isEmpty, gone], [true, ["chrome-extension://new"]]);
});

test("a section's address takes the place of the one before", () => {
  const base = "http://activity.example/index.html#/hub";
  const addresses: [from: string | null, section: string | null, end: string][] = [
    [null, null, "#/hub"],
    [null, "nothing", "#/hub"],
    ["a b", "nothing", "#/hub?from=a+b"],
    ["home", "Welfare ", "#/welfare?from=home"],
    [null, "claims", "#/claims"],
  ];
  for (const [from, section, end] of addresses) {
    assert.equal(memberHubUrl(base, from, section), `http://activity.example/index.html${end}`);
  }
});
