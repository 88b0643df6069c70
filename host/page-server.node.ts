import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { WebSocketServer } from "ws";
import { reportError } from "../src/toolkit/error-reporter.ts";
import { BuiltPage } from "./built-page.node.ts";
import type { FilmPlayers } from "./media/film-players.node.ts";
import type { PageSessions } from "./page-sessions.node.ts";
import { sendPicture } from "./pictures.node.ts";

const USUAL_PORT = 7420;

/** A message of the page may be this long, and no longer. */
const LARGEST_MESSAGE = 1 << 30;

interface PageServerParts {
  readonly sessions: PageSessions;
  readonly pictureFolders: readonly string[];
  readonly films: FilmPlayers;
}

/**
 * Serves the app's page and its sockets on this machine alone.
 *
 * Web pages run on the same machine and may try this port. So every address begins with a secret of this
 * start, and whoever knows it must still come from the app's own page: browsers say where a request comes
 * from (`Origin`, `Sec-Fetch-Site`) and by which name (`Host`), and a page can forge none of that.
 */
export class PageServer {
  readonly #secret = randomBytes(24).toString("base64url");
  readonly #server: Server;
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE });
  readonly #sessions: PageSessions;
  readonly #pictureFolders: readonly string[];
  readonly #films: FilmPlayers;
  readonly #page = new BuiltPage();

  private constructor({ sessions, pictureFolders, films }: PageServerParts) {
    this.#sessions = sessions;
    this.#pictureFolders = pictureFolders;
    this.#films = films;
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch((error: unknown) => {
        reportError(error, "request of the page");
        response.destroy();
      });
    });
    this.#server.on("upgrade", (request, socket, head) => this.#upgrade(request, socket, head));
  }

  static async start(options: PageServerParts & { port: number | null }): Promise<PageServer> {
    const server = new PageServer(options);
    if (options.port !== null) await server.#listen(options.port);
    // Another copy may have the usual port.
    else await server.#listen(USUAL_PORT).catch(() => server.#listen(0));
    return server;
  }

  /** Where a browser opens the app. Whoever has it can use the app. */
  get address(): string {
    return `http://127.0.0.1:${this.#port}/${this.#secret}/`;
  }

  /**
   * Whether a request names this server by its real address. A web page could have a name of its own lead here, and its
   * browser would then let it read the answers.
   */
  isOwnHost(host: string | undefined): boolean {
    return host === `127.0.0.1:${this.#port}` || host === `localhost:${this.#port}`;
  }

  /**
   * Ends at once, without waiting for the server's end: Node never reports that once a connection was handed to a
   * player's process.
   */
  stop(): void {
    this.#server.close();
    for (const socket of this.#sockets.clients) socket.terminate();
    this.#server.closeAllConnections();
  }

  #listen(port: number): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(port, "127.0.0.1", () => {
        this.#server.off("error", reject);
        resolve();
      });
    });
  }

  get #port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader("X-Content-Type-Options", "nosniff");
    response.setHeader("Referrer-Policy", "no-referrer");
    response.setHeader("Cross-Origin-Resource-Policy", "same-origin");
    // Here the app's window waits for its address: a page that isn't found would be seen for a moment.
    if (request.url === "/") return sendStatus(response, 204);
    const target = this.#targetOf(request);
    if (!target || !comesFromApp(request)) return sendStatus(response, 404);
    const [first, session, number] = target.pathname.split("/");
    if (first === "messages") return this.#answerMessage(request, response, session ?? "", Number(number));
    if (request.method !== "GET") return sendStatus(response, 405);
    if (first === "picture") return sendPicture(request, response, target.searchParams, this.#pictureFolders);
    return this.#page.send(response, target.pathname);
  }

  async #answerMessage(request: IncomingMessage, response: ServerResponse, session: string, number: number) {
    const connection = this.#sessions.find(session);
    if (!connection) return sendStatus(response, 410);
    if (request.method === "POST") {
      const length = Number(request.headers["content-length"]);
      if (!(length <= LARGEST_MESSAGE)) return sendStatus(response, 413);
      const message = await readBody(request, length);
      // A page that closes while it sends leaves half a message.
      if (!message) return;
      sendStatus(response, 204);
      connection.receiveLarge(number, message);
      return;
    }
    const message = connection.largeMessage(number);
    if (!message) return sendStatus(response, 404);
    response.writeHead(200, {
      "Content-Type": "application/octet-stream",
      "Content-Length": message.length,
      "Cache-Control": "no-store",
    });
    response.end(message);
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on("error", () => socket.destroy());
    const target = this.#targetOf(request);
    const [first, session] = target?.pathname.split("/") ?? [];
    const connection = first === "frames" ? this.#sessions.find(session ?? "") : null;
    const isOwnPage = request.headers.origin === `http://${request.headers.host}`;
    if (isOwnPage && first === "film" && this.#films.showPictures(session ?? "", request, socket, head)) return;
    if (!isOwnPage || !(first === "calls" || connection)) {
      // Nobody else ends what a refused program keeps open.
      socket.end("HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\n", () => socket.destroy());
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (opened) => {
      if (connection) this.#sessions.addFrames(connection, opened);
      else this.#sessions.addPage(opened, languagesIn(request.headers["accept-language"] ?? ""));
    });
  }

  /**
   * The part of the address behind the secret. Null when the secret is wrong, or the server is called by another name.
   */
  #targetOf(request: IncomingMessage): { pathname: string; searchParams: URLSearchParams } | null {
    if (!this.isOwnHost(request.headers.host)) return null;
    const [, secret = "", pathname = "", query = ""] = /^\/([^/?]*)\/([^?]*)\??(.*)$/.exec(request.url ?? "") ?? [];
    const given = Buffer.from(secret);
    const expected = Buffer.from(this.#secret);
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
    return { pathname, searchParams: new URLSearchParams(query) };
  }
}

/**
 * Whether a request comes from the app's own page, or from a person who opens that page: from a terminal, a bookmark, a
 * link.
 */
function comesFromApp({ headers }: IncomingMessage): boolean {
  const site = headers["sec-fetch-site"];
  if (site === undefined || site === "same-origin" || site === "none") return true;
  return headers["sec-fetch-mode"] === "navigate" && headers["sec-fetch-dest"] === "document";
}

async function readBody(request: IncomingMessage, length: number): Promise<Uint8Array | null> {
  const body = new Uint8Array(length);
  let at = 0;
  try {
    for await (const piece of request as AsyncIterable<Buffer>) {
      body.set(piece, at);
      at += piece.length;
    }
  } catch {
    return null;
  }
  return at === length ? body : null;
}

function sendStatus(response: ServerResponse, status: number): void {
  response.writeHead(status).end();
}

/** "de-DE,de;q=0.9" */
function languagesIn(header: string): string[] {
  return header
    .split(",")
    .map((entry) => entry.replace(/;.*/, "").trim())
    .filter((language) => /^[a-z]/i.test(language));
}
