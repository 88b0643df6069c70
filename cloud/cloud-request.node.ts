import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { CloudError } from "./cloud-error.ts";
import { JsonFields } from "./json-fields.ts";

/** Who sends a request: one account on one device. */
export interface Session {
  readonly id: string;
  readonly account: string;
  /** The device's id, as the app gave it when it signed in. */
  readonly device: string;
}

/** A full batch of bookmarks has 6 MB and more. */
const MAX_JSON_BYTES = 16 * 1024 * 1024;
/** The limit for those who aren't signed in. */
const MAX_STRANGERS_BYTES = 64 * 1024;

export class CloudRequest {
  /** What stands at the places of the route that begin with ":". */
  readonly params: Readonly<Record<string, string>>;
  readonly query: URLSearchParams;
  /** For those who take the bytes of the body themselves; `json` is for all others. */
  readonly incoming: IncomingMessage;
  readonly #findSession: (token: string) => Session | null;

  constructor(
    incoming: IncomingMessage,
    {
      params,
      query,
      findSession,
    }: Pick<CloudRequest, "params" | "query"> & { findSession(token: string): Session | null },
  ) {
    this.incoming = incoming;
    this.params = params;
    this.query = query;
    this.#findSession = findSession;
  }

  get headers(): IncomingHttpHeaders {
    return this.incoming.headers;
  }

  /** Chooses the language that the request asks for. */
  pick(chinese: string, english: string): string {
    return /^zh\b/i.test(this.headers["accept-language"] ?? "") ? chinese : english;
  }

  /** Who is signed in; refuses the request when nobody is. Ask before anything is changed. */
  get session(): Session {
    const session = this.#sessionOrNull();
    if (!session) throw new CloudError("unauthorized");
    return session;
  }

  /** The fields of the body, which must be a JSON object; none when there is no body. */
  async json(): Promise<JsonFields> {
    const json = await readJsonBody(this.incoming, this.#sessionOrNull() ? MAX_JSON_BYTES : MAX_STRANGERS_BYTES);
    return new JsonFields(json === undefined ? {} : json);
  }

  #sessionOrNull(): Session | null {
    const [, token] = /^Bearer (\S+)$/.exec(this.headers.authorization ?? "") ?? [];
    return token === undefined ? null : this.#findSession(token);
  }
}

/** Undefined when there is no body. Refuses one that is too long or isn't JSON. */
export async function readJsonBody(incoming: IncomingMessage, maxBytes: number): Promise<unknown> {
  const pieces: Buffer[] = [];
  let length = 0;
  for await (const piece of incoming as AsyncIterable<Buffer>) {
    length += piece.length;
    if (length > maxBytes) throw new CloudError("too_large");
    pieces.push(piece);
  }
  if (length === 0) return undefined;
  try {
    return JSON.parse(Buffer.concat(pieces).toString());
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    throw new CloudError("bad_request");
  }
}
