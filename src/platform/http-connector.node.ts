import { isIP, type Socket } from "node:net";
import { constants } from "node:os";
import { createSecureContext, getCACertificates, type SecureContext } from "node:tls";
import { buildConnector } from "undici";
import { type CloudAddress, type CloudPlace, findCloud } from "./cloud-place.node.ts";
import { endWithNetwork } from "./dead-connections.node.ts";
import { PlatformCallError } from "./platform-call-error.ts";
import { ReadBlocks } from "./read-blocks.node.ts";

/**
 * Where names lead, instead of asking the name service: "api.example" or "api.example:443" to an address
 * ("93.184.216.34") or to an address with its port ("127.0.0.1:41234"). An address may lead on in turn, so a
 * name can have a public address that really is a server of this machine.
 */
export type HttpNames = Readonly<Record<string, string>>;

interface Place {
  readonly hostname: string;
  readonly port: string;
}

export interface ConnectorOptions {
  readonly names?: HttpNames;
  /** Certificates (PEM) that are trusted beside those of the public authorities. */
  readonly certificateAuthorities?: readonly string[];
  /** The cloud answers for all names that it has, except those that `names` leads elsewhere. */
  readonly cloud?: CloudPlace | null;
}

/** Opens the connections of an HTTP client. */
export class HttpConnector {
  readonly #names: ReadonlyMap<string, string>;
  readonly #certificateAuthorities: readonly string[];
  readonly #cloud: CloudPlace | null;
  #secureContext: SecureContext | null = null;

  constructor({ names = {}, certificateAuthorities = [], cloud = null }: ConnectorOptions) {
    this.#names = new Map(Object.entries(names));
    this.#certificateAuthorities = certificateAuthorities;
    this.#cloud = cloud;
  }

  /** Connects to `address` whatever the target's name is; without one, to where the name leads. */
  to(address: string | null): buildConnector.connector {
    return (target, callback) => {
      const port = target.port || defaultPort(target);
      if (this.isCloud(target.hostname)) {
        if (port !== "443") return callback(new PlatformCallError("unreachable", "the cloud speaks HTTPS only"), null);
        findCloud(this.#cloud!).then(
          (cloud) => connect(target, { hostname: "127.0.0.1", port: String(cloud.port) }, trustOnly(cloud), callback),
          (error: Error) => callback(error, null),
        );
        return;
      }
      const place = this.#follow({ hostname: address ?? target.hostname, port });
      connect(target, place, target.protocol === "https:" ? this.#trust() : null, callback);
    };
  }

  /** The address that the table has for a host; null when the name service must be asked. */
  addressOf(host: string): string | null {
    if (this.isCloud(host)) return "127.0.0.1";
    const known = this.#names.get(host);
    return known === undefined ? null : splitPlace(known).hostname;
  }

  /** Whether the cloud plays the server of that name. */
  isCloud(host: string): boolean {
    return this.#cloud?.names.includes(host.toLowerCase()) === true && !this.#names.has(host);
  }

  #trust(): SecureContext {
    // Companies and home servers have authorities of their own, which people add to their system's.
    this.#secureContext ??= createSecureContext({
      ca: Array.from(
        new Set([...getCACertificates("default"), ...getCACertificates("system"), ...this.#certificateAuthorities]),
      ),
    });
    return this.#secureContext;
  }

  #follow(start: Place): Place {
    let place = start;
    // More steps are never needed, and names that lead in a circle end here.
    for (let step = 0; step < 4; step++) {
      const next = this.#names.get(`${place.hostname}:${place.port}`) ?? this.#names.get(place.hostname);
      if (next === undefined) break;
      place = { port: place.port, ...splitPlace(next) };
    }
    // As in browsers, all names below "localhost" are this machine; most name services don't know them.
    return /\.localhost\.?$/i.test(place.hostname) ? { ...place, hostname: "localhost" } : place;
  }
}

const LIMIT_MS = 60_000;

function connect(
  target: buildConnector.Options,
  place: Place,
  secureContext: SecureContext | null,
  callback: buildConnector.Callback,
): void {
  const blocks = new ReadBlocks();
  let socket: Socket | null = null;
  const open = buildConnector({
    timeout: LIMIT_MS,
    onread: { buffer: () => blocks.room(), callback: (size) => socket!.push(blocks.take(size)) },
    ...(secureContext && { secureContext, maxCachedSessions: 0 }),
  });
  open({ ...target, ...place }, (...[error, connected]) => {
    if (error) return callback(connectionError(error), null);
    socket = connected;
    hearLastWords(connected);
    endWithNetwork(connected);
    callback(null, connected);
  });
}

/** How long a failed write waits: more than enough to read an answer that has arrived already. */
const LAST_WORDS_MS = 50;

/**
 * Lets the answer of a server be read that has closed before it has taken the whole request, as most do that refuse
 * one. The next write fails then, which would end the socket before the answer is read. So a failed write counts as
 * unfinished for a moment.
 */
function hearLastWords(socket: Socket): void {
  const afterwards = (done: (error?: Error | null) => void) => (error?: Error | null) => {
    if (error) setTimeout(done, LAST_WORDS_MS, error);
    else done();
  };
  const write = socket._write;
  const writeMany = socket._writev!;
  socket._write = (chunk, encoding, done) => write.call(socket, chunk, encoding, afterwards(done));
  socket._writev = (chunks, done) => writeMany.call(socket, chunks, afterwards(done));
}

/** For the cloud's names only the cloud's own certificate counts. */
function trustOnly({ certificate }: CloudAddress): SecureContext {
  return createSecureContext({ ca: [certificate] });
}

function defaultPort({ protocol }: { protocol: string }): string {
  return protocol === "https:" ? "443" : "80";
}

function splitPlace(text: string): { hostname: string; port?: string } {
  const [, hostname, port] = /^(.+):(\d+)$/.exec(text) ?? [];
  return hostname === undefined || port === undefined || isIP(text) ? { hostname: text } : { hostname, port };
}

function connectionError(error: Error): PlatformCallError {
  const { code = "" } = error as NodeJS.ErrnoException;
  // An error that comes neither from the system nor from the name service is one of certificates or encryption.
  const isNetworkError = (code in constants.errno && code !== "EPROTO") || /^(ENOTFOUND$|EAI_|UND_ERR_)/.test(code);
  return new PlatformCallError(isNetworkError ? "unreachable" : "insecure", error.message || code);
}
