/*
 * Runs an HTTPS server on the loopback address that sends GET and HEAD requests for the cloud's
 * media names on through the given HTTP client and streams the answers back. `start` settles only
 * once the server listens, because `rules` reads the port from it. `rules` and `flag` belong
 * together: the first brings Chromium here, the second makes it accept the certificate created in
 * the constructor. Headers pass in either direction only if they are listed.
 */
import { createHash, X509Certificate } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer, type Server } from "node:https";
import type { AddressInfo } from "node:net";
import { selfSignedCertificate } from "../../../src/platform/certificate.node.ts";
import { readServerNames } from "../../../src/platform/cloud-place.node.ts";
import type { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { headerOf } from "../../../src/platform/http.ts";

/**
 * Cookies and whatever else the page sends stay behind.
 */
const requestHeaders = ["accept-language", "if-none-match", "range"];
const responseHeaders = [
  "accept-ranges",
  "cache-control",
  "content-range",
  "content-security-policy",
  "content-type",
  "etag",
  "vary",
];

/**
 * Lets web pages reach the cloud's server for media and documents.
 *
 * That server's port and certificate change with every start of the cloud, and Chromium learns where names lead only
 * when it starts itself. So Chromium is led to a server here, which passes each request on.
 */
export class CloudPages {
  readonly #http: NodeHttpClient;
  readonly #names = readServerNames().media;
  readonly #server: Server;
  readonly #key: string;

  private constructor(http: NodeHttpClient) {
    this.#http = http;
    const certificate = selfSignedCertificate(this.#names);
    // Chromium compares the SHA-256 of the public key in its DER form, not that of the whole
    // certificate.
    const key = new X509Certificate(certificate.cert).publicKey.export({ type: "spki", format: "der" });
    this.#key = createHash("sha256").update(key).digest("base64");
    this.#server = createServer(certificate, (request, response) => {
      // The status may already be sent when reading fails, so the connection is cut, and a half
      // answer can't pass for a whole one.
      this.#answer(request, response).catch(() => response.destroy());
    });
  }

  static async start(http: NodeHttpClient): Promise<CloudPages> {
    const pages = new CloudPages(http);
    await new Promise<void>((resolve, reject) => {
      pages.#server.once("error", reject);
      pages.#server.listen(0, "127.0.0.1", resolve).unref();
    });
    return pages;
  }

  /** Where the names lead, for Chromium's table. */
  get rules(): readonly string[] {
    const { port } = this.#server.address() as AddressInfo;
    return this.#names.filter((name) => this.#http.isCloud(name)).map((name) => `MAP ${name}:443 127.0.0.1:${port}`);
  }

  /** Has Chromium trust this server's key, which nobody else has. */
  get flag(): string {
    return `--ignore-certificate-errors-spki-list=${this.#key}`;
  }

  stop(): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }

  async #answer({ method, url = "/", headers }: IncomingMessage, response: ServerResponse): Promise<void> {
    // Browsers leave the default port out of Host, so the bare name matches; "name:8443" would get
    // 405.
    const host = headers.host?.toLowerCase() ?? "";
    if (!this.#names.includes(host) || (method !== "GET" && method !== "HEAD")) {
      response.writeHead(405).end();
      return;
    }
    const passed = requestHeaders.flatMap((name) => {
      const value = headers[name];
      return typeof value === "string" ? [[name, value] as const] : [];
    });
    const answer = await this.#http.send({ method, url: `https://${host}${url}`, headers: passed });
    // "close" comes after a complete answer as well as when the browser gives up, so the cloud's
    // answer is released either way.
    response.on("close", () => answer.close());
    response.setHeader("X-Content-Type-Options", "nosniff");
    for (const name of responseHeaders) {
      const value = headerOf(answer.headers, name);
      if (value !== null) response.setHeader(name, value);
    }
    response.writeHead(answer.status);
    for (let piece = await answer.read(); piece !== null; piece = await answer.read()) {
      // A full buffer halts reading until it drains. A browser that has gone never drains it,
      // hence "close" too.
      if (!response.write(piece))
        await new Promise((resolve) => response.once("drain", resolve).once("close", resolve));
    }
    response.end();
  }
}
