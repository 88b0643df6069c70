/*
 * Starts a cloud for each test and asks it over HTTPS, mostly through the app's own client. The
 * first test also goes straight to the port, to claim names that the client wouldn't; the second
 * sets faults, then stops and restarts the cloud.
 */
import assert from "node:assert/strict";
import { request } from "node:https";
import { type TestContext, test } from "node:test";
import { findCloud } from "../src/platform/cloud-place.node.ts";
import { NodeHttpClient } from "../src/platform/http.node.ts";
import { TestCloud } from "./test-cloud.node.ts";

async function openCloud(t: TestContext) {
  const cloud = await TestCloud.start(t);
  const http = new NodeHttpClient({ cloud: cloud.place });
  t.after(() => http.close());
  const get = async (url: string) => {
    const response = await http.send({ method: "GET", url });
    return [response.status, await response.text()] as const;
  };
  return { cloud, http, get };
}

test("the cloud speaks for the brand's names only, and for each only what belongs to it", async (t) => {
  const { cloud, get } = await openCloud(t);
  const { port, certificate } = await findCloud(cloud.place);
  const names = cloud.place.names;
  assert.ok(names.includes("api.nimbrel.example") && names.includes("media.nimbrel.example"));
  // `not_found` shows that the name was accepted: a foreign one would get `wrong_server`.
  for (const name of names) assert.match((await get(`https://${name}/`))[1], /"not_found"/);

  /** As a program would that knows the port, whatever name it claims to look for. */
  const ask = (host: string, servername: string) =>
    new Promise<number | string>((resolve) => {
      request({ port, path: "/", servername, headers: { host }, ca: certificate }, ({ statusCode = 0 }) =>
        resolve(statusCode),
      )
        .on("error", (error: NodeJS.ErrnoException) => resolve(error.code ?? ""))
        .end();
    });
  // The handshake asks for a name in the certificate and succeeds, so it is the Host header that
  // is refused.
  assert.equal(await ask("evil.example", "api.nimbrel.example"), 421);
  // Here the client itself turns the certificate down, before any HTTP is spoken.
  assert.equal(await ask("evil.example", "evil.example"), "ERR_TLS_CERT_ALTNAME_INVALID");
});

test("its faults are those of real networks, and it is found again after a restart", async (t) => {
  const { cloud, get } = await openCloud(t);
  const url = "https://api.nimbrel.example/x";
  cloud.fail("/x", { status: 503, body: "<html>" }, 1);
  assert.deepEqual(await get(url), [503, "<html>"]);
  cloud.fail("/x", { cut: "answer" });
  await assert.rejects(get(url), { code: "failed" });
  cloud.fail("/x", null);
  assert.equal((await get(url))[0], 404);
  // The 503, the cut answer and the 404.
  assert.equal(cloud.requests.length, 3);

  await cloud.stop();
  // A cut answer was "failed"; with no cloud to connect to it is "unreachable".
  await assert.rejects(get(url), { code: "unreachable" });
  await cloud.startAgain();
  assert.equal((await get(url))[0], 404);
});
