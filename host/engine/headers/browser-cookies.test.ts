/*
 * Checks which cookies `cookieHeader` picks for a request, without any network. One table varies
 * who asks and by way of which address, and each row becomes a test of its own. Two more tests
 * cover sites under a shared suffix and secure cookies over plain HTTP.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Protocol } from "devtools-protocol";
import { cookieHeader } from "./browser-cookies.ts";

const cookies = [
  { name: "signedIn", value: "1", domain: ".bank.co.uk", path: "/" },
  { name: "strict", value: "2", domain: ".bank.co.uk", path: "/", sameSite: "Strict" },
  { name: "anywhere", value: "3", domain: ".bank.co.uk", path: "/", sameSite: "None" },
  ...[
    { name: "own", topLevelSite: "https://bank.co.uk", hasCrossSiteAncestor: false },
    { name: "embedded", topLevelSite: "https://shop.example", hasCrossSiteAncestor: true },
  ].map(({ name, ...partitionKey }) => ({
    name,
    value: "4",
    domain: ".bank.co.uk",
    path: "/",
    sameSite: "None",
    partitionKey,
  })),
] as Protocol.Network.Cookie[];

/**
 * A null `from` is a person's own request. Sharing only "co.uk" doesn't make evil.co.uk the same
 * site, and neither does the right host over http: both get just "anywhere". The shop gets
 * "embedded" as well, since its site matches that cookie's partition key.
 */
const requests: [from: string[] | null, expected: string, via?: string][] = [
  [null, "signedIn=1; strict=2; anywhere=3; own=4"],
  [null, "signedIn=1; strict=2; anywhere=3; own=4", "http://bank.co.uk/"],
  [null, "signedIn=1; anywhere=3; own=4", "https://files.example/"],
  [["https://cdn.example/film.m3u8", "https://media.bank.co.uk/"], "signedIn=1; strict=2; anywhere=3; own=4"],
  [["https://evil.co.uk/film.m3u8", ""], "anywhere=3"],
  [["http://www.bank.co.uk/"], "anywhere=3"],
  [["https://www.shop.example/"], "anywhere=3; embedded=4"],
];
for (const [from, expected, via = "https://bank.co.uk/"] of requests) {
  test(`what ${from ?? "a person"} asks a site for by way of ${via} comes with "${expected}"`, () => {
    assert.equal(cookieHeader(cookies, "https://www.bank.co.uk/pay", from, [via]), expected);
  });
}

test("pages of one hosting service are sites of their own", () => {
  const own = { ...cookies[0]!, domain: "alice.github.io" };
  const sentFor = (page: string) => cookieHeader([own], "https://alice.github.io/film.mp4", [page]);
  assert.deepEqual(
    ["alice", "mallory"].map((name) => sentFor(`https://${name}.github.io/`)),
    ["signedIn=1", ""],
  );
});

test("cookies for encrypted connections go without encryption to this machine alone", () => {
  // The cookie is the SameSite=None one, so the foreign page doesn't hold it back and only the
  // host decides.
  const sentTo = (host: string, domain = host) =>
    cookieHeader([{ ...cookies[2]!, domain, secure: true }], `http://${host}/film.mp4`, ["https://evil.example/"]);
  for (const own of ["127.0.0.1", "[::1]"]) assert.equal(sentTo(own), "anywhere=3");
  // A name that merely starts with "127." isn't this machine, although the cookie's domain matches
  // it.
  assert.equal(sentTo("127.bank.co.uk", ".bank.co.uk"), "");
});
