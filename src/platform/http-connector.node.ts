import type { LookupAddress } from "node:dns";
import { isIP, type Socket } from "node:net";
import { constants } from "node:os";
import { createSecureContext, getCACertificates, type SecureContext, type TLSSocket } from "node:tls";
import { buildConnector } from "undici";
import { isLocalNetworkHost } from "../formats/local-hosts.ts";
import { errorText } from "../toolkit/error-reporter.ts";
import { keepNewest } from "../toolkit/keep-newest.ts";
import { unlessAborted } from "../toolkit/unless-aborted.ts";
import { type CloudPlace, findCloud } from "./cloud-place.node.ts";
import { endWithNetwork } from "./dead-connections.node.ts";
import type { HttpNetwork } from "./http.ts";
import { lookUp } from "./look-up.node.ts";
import { completeChain } from "./missing-certificates.node.ts";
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

type Target = buildConnector.Options;

export interface ConnectorOptions {
  readonly names?: HttpNames;
  /** Certificates (PEM) that are trusted beside those of the public authorities. */
  readonly certificateAuthorities?: readonly string[];
  /** The cloud answers for all names that it has, except those that `names` leads elsewhere. */
  readonly cloud?: CloudPlace | null;
}

/** Hostile sites have endless names. */
const MOST_COMPLETED = 100;

/** Opens the connections of an HTTP client. */
export class HttpConnector {
  readonly #names: ReadonlyMap<string, string>;
  readonly #certificateAuthorities: readonly string[];
  readonly #cloud: CloudPlace | null;
  readonly #download: (url: string, signal: AbortSignal) => Promise<Uint8Array>;
  /** What is trusted in place of all authorities at servers that forget to send a certificate. */
  readonly #completed = new Map<string, SecureContext>();
  #authorities: readonly string[] | null = null;
  #secureContext: SecureContext | null = null;

  /** `download` gets a small file of the internet. */
  constructor(
    { names = {}, certificateAuthorities = [], cloud = null }: ConnectorOptions,
    download: (url: string, signal: AbortSignal) => Promise<Uint8Array>,
  ) {
    this.#names = new Map(Object.entries(names));
    this.#certificateAuthorities = certificateAuthorities;
    this.#cloud = cloud;
    this.#download = download;
  }

  /** Connects to hosts in that network, or in any. `wanted` answers what is aborted when nobody waits any longer. */
  to(network: HttpNetwork | null, wanted: () => AbortSignal): buildConnector.connector {
    return (target, callback) => {
      this.#connect(target, network, wanted()).then(
        (socket) => callback(null, socket),
        (error: Error) => callback(error, null),
      );
    };
  }

  /** Every address of a host. */
  async lookUp(host: string, signal: AbortSignal, port = ""): Promise<LookupAddress[]> {
    const known = isIP(host) ? null : this.#next({ hostname: host, port });
    const name = this.isCloud(host) ? "127.0.0.1" : (known?.hostname ?? host);
    if (isIP(name)) return [{ address: name, family: isIP(name) }];
    try {
      // As in browsers, all names below "localhost" are this machine; most name services don't know them.
      return await lookUp(/\.localhost\.?$/i.test(name) ? "localhost" : name, signal);
    } catch (error) {
      throw new PlatformCallError("unreachable", errorText(error));
    }
  }

  /** Whether the cloud plays the server of that name. */
  isCloud(host: string): boolean {
    return this.#cloud?.names.includes(host.toLowerCase()) === true && !this.#names.has(host);
  }

  async #connect(target: Target, network: HttpNetwork | null, signal: AbortSignal): Promise<Socket> {
    const { hostname, protocol } = target;
    const port = target.port || (protocol === "https:" ? "443" : "80");
    // The connection is bound to these addresses, since another look-up could answer others: that is how a name on the
    // internet gets at devices behind the router.
    const isRefused = network === "public" && isLocalNetworkHost(hostname);
    const addresses = isRefused ? [] : await this.lookUp(hostname, signal, port);
    if (network !== null && !areIn(network, addresses)) {
      const found = network === "public" ? "private" : "public";
      throw new PlatformCallError("refused", `${found} address: ${hostname}`);
    }

    if (this.isCloud(hostname)) {
      if (port !== "443") throw new PlatformCallError("unreachable", "the cloud speaks HTTPS only");
      const cloud = await findCloud(this.#cloud!);
      const place = { hostname: "127.0.0.1", port: String(cloud.port) };
      // For the cloud's names only the cloud's own certificate counts.
      return connect(
        { ...target, ...place },
        { secureContext: createSecureContext({ ca: [cloud.certificate] }) },
        signal,
      );
    }
    const way = { ...target, ...this.#follow({ hostname, port }) };
    const options: buildConnector.BuildOptions = { lookup: (_host, _options, done) => done(null, inTurn(addresses)) };
    return protocol === "https:" ? this.#connectSecurely(way, options, signal) : connect(way, options, signal);
  }

  async #connectSecurely(way: Target, options: buildConnector.BuildOptions, signal: AbortSignal): Promise<Socket> {
    const server = `${way.host}:${way.port}`;
    // Companies and home servers have authorities of their own, which people add to their system's.
    this.#authorities ??= Array.from(
      new Set([...getCACertificates("default"), ...getCACertificates("system"), ...this.#certificateAuthorities]),
    );
    this.#secureContext ??= createSecureContext({ ca: [...this.#authorities] });
    const trust = this.#completed.get(server) ?? this.#secureContext;
    try {
      return await connect(way, { ...options, secureContext: trust }, signal);
    } catch (error) {
      this.#completed.delete(server);
      if (!incompleteChain.includes((error as PlatformCallError).details)) throw error;
      // Nothing is sent here but the greeting.
      const socket = await connect(way, { ...options, rejectUnauthorized: false }, signal);
      const own = (socket as TLSSocket).getPeerX509Certificate()!;
      socket.destroy();
      const download = (url: string) => this.#download(url, signal);
      const ca = await completeChain(own, this.#authorities, download).catch(() => null);
      if (ca === null) throw error;
      const secureContext = createSecureContext({ ca });
      const completed = await connect(way, { ...options, secureContext }, signal);
      keepNewest(this.#completed, server, secureContext, MOST_COMPLETED);
      return completed;
    }
  }

  #follow(start: Place): Place {
    let place = start;
    // More steps are never needed, and names that lead in a circle end here.
    for (let step = 0; step < 4; step++) place = this.#next(place) ?? place;
    return place;
  }

  #next({ hostname, port }: Place): Place | null {
    const next = this.#names.get(`${hostname}:${port}`) ?? this.#names.get(hostname);
    return next === undefined ? null : { port, ...splitPlace(next) };
  }
}

function areIn(network: HttpNetwork, addresses: LookupAddress[]): boolean {
  const isLocal = network === "local";
  return addresses.length > 0 && addresses.every(({ address }) => isLocalNetworkHost(address) === isLocal);
}

/**
 * The addresses to try, one after the other. All but the last have half a second, which is too short in slow networks.
 * So old ones come last: in many networks the newer ones lead nowhere.
 */
function inTurn(addresses: LookupAddress[]): LookupAddress[] {
  const old = addresses.filter(({ family }) => family === 4);
  return old.length === 0 ? addresses : [...addresses.filter(({ family }) => family === 6).slice(0, 1), ...old];
}

/** What OpenSSL says when it doesn't know who has issued a certificate. */
const incompleteChain: readonly unknown[] = ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", "UNABLE_TO_GET_ISSUER_CERT_LOCALLY"];

const LIMIT_MS = 60_000;

async function connect(target: Target, options: buildConnector.BuildOptions, signal: AbortSignal): Promise<Socket> {
  const { promise, resolve, reject } = Promise.withResolvers<Socket>();
  const opening = new AbortController();
  const blocks = new ReadBlocks();
  let socket: Socket | null = null;
  const open = buildConnector({
    timeout: LIMIT_MS,
    autoSelectFamily: true,
    maxCachedSessions: 0,
    signal: opening.signal,
    onread: { buffer: () => blocks.room(), callback: (size) => socket!.push(blocks.take(size)) },
    ...options,
  });
  open(target, (...[error, connected]) => {
    if (error) return reject(connectionError(error));
    socket = connected;
    hearLastWords(connected);
    endWithNetwork(connected);
    resolve(connected);
  });
  try {
    return await unlessAborted(promise, signal);
  } catch (error) {
    opening.abort();
    throw error;
  }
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

function splitPlace(text: string): { hostname: string; port?: string } {
  const [, hostname, port] = /^(.+):(\d+)$/.exec(text) ?? [];
  return hostname === undefined || port === undefined || isIP(text) ? { hostname: text } : { hostname, port };
}

function connectionError(error: Error): PlatformCallError {
  if (error instanceof PlatformCallError) return error;
  const { code = "" } = error as NodeJS.ErrnoException;
  // An error that comes neither from the system nor from the name service is one of certificates or encryption.
  const isNetworkError = (code in constants.errno && code !== "EPROTO") || /^(ENOTFOUND$|EAI_|UND_ERR_)/.test(code);
  return new PlatformCallError(isNetworkError ? "unreachable" : "insecure", error.message || code, code);
}
