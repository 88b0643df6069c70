import type { AppDirectories } from "./platform.ts";

/** Why a connection is over: a newer page took its place, or the host isn't there any more. */
export type ConnectionEnd = "replaced" | "gone";

/**
 * Longer frames travel as ordinary requests: on the shared socket they would hold up every small call. The
 * extra kilobyte lets a usual piece of 64 KB pass with its call's name.
 */
export const LARGEST_SOCKET_FRAME = 65 * 1024;

/** What the host says in texts on the socket for calls; everything binary there is a frame of a `MessageLink`. */
export type HostNotice =
  /** The first message: the page opens its second socket with this name. */
  | { readonly type: "session"; readonly session: string }
  /** All parts of the host listen. */
  | { readonly type: "ready"; readonly directories: AppDirectories }
  /** A large frame waits under this number; `isCall` tells events from replies. */
  | { readonly type: "fetch"; readonly number: number; readonly isCall: boolean }
  /** The host is about to end this page: save what must not be lost and close the sockets. */
  | { readonly type: "end"; readonly reason: ConnectionEnd };

/** What the page says in texts on the same socket. */
export type PageNotice =
  /** The page has that large frame. Until then the host keeps it: a request may be cut short. */
  | { readonly type: "fetched"; readonly number: number }
  /** A large call comes as a request of this number: later calls of its channel wait for it. */
  | { readonly type: "sent"; readonly number: number; readonly channel: string }
  /** The large call of this number won't come after all. */
  | { readonly type: "lost"; readonly number: number };
