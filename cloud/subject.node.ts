import type { Readable } from "node:stream";
import type { CloudPlace } from "../src/platform/cloud-place.node.ts";
import type { Entitlements } from "./accounts/entitlements.node.ts";
import type { Sessions } from "./accounts/sessions.node.ts";
import type { CloudDatabase } from "./cloud-database.node.ts";
import type { CloudRequest } from "./cloud-request.node.ts";

/**
 * One subject that the cloud can answer for, in a file of its own: accounts, the feed, the drive …
 *
 * To add one, export a function like this and list it in `subjects.node.ts`:
 *
 *     export const notes: Subject = ({ database, now }) => {
 *       database.create(`CREATE TABLE IF NOT EXISTS notes (
 *         id INTEGER PRIMARY KEY, account TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, text TEXT NOT NULL
 *       ) STRICT`);
 *       return {
 *         "GET /api/v1/notes": ({ session }) => ({
 *           items: database.all`SELECT id, text FROM notes WHERE account = ${session.account}`,
 *         }),
 *         "POST /api/v1/notes": async (request) => {
 *           const { account } = request.session;
 *           const text = (await request.json()).text("text", 1000);
 *           database.run`INSERT INTO notes (account, text) VALUES (${account}, ${text})`;
 *         },
 *         "DELETE /api/v1/notes/:id": ({ session, params }) => {
 *           const found = database.run`DELETE FROM notes WHERE account = ${session.account} AND id = ${params.id!}`;
 *           if (found === 0) throw new CloudError("not_found");
 *         },
 *       };
 *     };
 *
 * - What a route returns is sent as JSON; nothing becomes 204; a `CloudReply` says more.
 * - `throw new CloudError(code)` refuses; new codes go into `cloud-error.ts`.
 * - `request.session` is who is signed in, and refuses everybody else. What belongs to an account goes with it through
 *   its foreign key.
 * - Paths that begin with "/media/" answer under the media server's name, which players and web pages may know, and
 *   only there; all others answer under the services' names. `mediaAddress` makes such an address.
 * - GET answers HEAD as well.
 * - A new server's address goes into the brand pack as soon as it answers; `readServerNames` must find it there.
 */
export type Subject = (cloud: CloudServices) => Routes;

export type Routes = Readonly<Record<`${"GET" | "POST" | "PUT" | "PATCH" | "DELETE"} /${string}`, Route>>;

export type Route = (request: CloudRequest) => unknown;

export interface CloudServices {
  readonly database: CloudDatabase;
  readonly sessions: Sessions;
  readonly entitlements: Entitlements;
  /** For an HTTP client that has to reach the cloud itself. */
  readonly place: CloudPlace;
  /** A folder of its own for a subject that keeps files. It is created when it is missing. */
  folder(name: string): string;
  /** The cloud's clock, in milliseconds since 1970. Everything that expires does so by it. */
  now(): number;
  /** What a subject allows, as it is given here: tests start their cloud with other numbers. */
  limits<T extends Readonly<Record<string, number>>>(usual: T): T;
  /** Prints a line on the terminals of all running copies of the app. */
  tell(line: string): void;
  /** The full address of a path that begins with "/media/". */
  mediaAddress(path: string): string;
  /** Runs when the cloud ends. */
  onEnd(finish: () => void | Promise<void>): void;
}

/** An answer that is more than JSON with the status 200. */
export class CloudReply {
  readonly status: number;
  readonly headers: Readonly<Record<string, string>>;
  /** A text or bytes are sent as they are, a stream until its end, all else as JSON; undefined sends no body. */
  readonly body: unknown;

  constructor(
    status: number,
    {
      headers = {},
      body,
    }: { headers?: Readonly<Record<string, string>>; body?: string | Uint8Array | Readable | object },
  ) {
    this.status = status;
    this.headers = headers;
    this.body = body;
  }
}
