import type { FrameSocket } from "./frame-socket.ts";
import { type ConnectionEnd, type HostNotice, LARGEST_SOCKET_FRAME, type PageNotice } from "./host-protocol.ts";
import { calledChannel, isCallFrame, MessageLink } from "./message-link.ts";
import type { AppDirectories } from "./platform.ts";
import { PlatformCallError } from "./platform-call-error.ts";

/** The page's side of its two sockets to the host. */
export interface HostConnection {
  readonly messenger: MessageLink;
  readonly frames: FrameSocket;
  readonly directories: AppDirectories;
  readonly ended: Promise<ConnectionEnd>;
  /** `save` runs when the host ends this page, while the page can still write: a newer page reads what was saved. */
  onEnding(save: () => void | Promise<void>): void;
}

/**
 * Connects the page; fails with the code "closed" when the host can't be reached.
 *
 * `base` is the address of the app's page up to its last slash. Large messages take ordinary requests, both
 * ways. Calls from the host keep their order all the same, and so do those of the page on each channel: the host sorts
 * them, since calls that waited in the page would be lost when it closes.
 */
export async function connectToHost(base: string): Promise<HostConnection> {
  const socketBase = base.replace(/^http/, "ws");
  const calls = new WebSocket(`${socketBase}calls`);
  calls.binaryType = "arraybuffer";
  const savers: (() => void | Promise<void>)[] = [];
  let session = "";
  let reason: ConnectionEnd = "gone";
  let posted = 0;

  const tell = (notice: PageNotice) => calls.send(JSON.stringify(notice));

  const messenger = new MessageLink((frame) => {
    if (frame.length <= LARGEST_SOCKET_FRAME) return calls.send(frame as Uint8Array<ArrayBuffer>);
    const number = ++posted;
    const channel = calledChannel(frame);
    if (channel !== null) tell({ type: "sent", number, channel });
    return postFrame(`${base}messages/${session}/${number}`, frame).catch((error: unknown) => {
      tell({ type: "lost", number });
      throw error;
    });
  });
  const callsInOrder = new CallQueue((frame) => messenger.receive(frame));

  const ended = new Promise<ConnectionEnd>((resolve) => {
    calls.addEventListener("close", () => {
      messenger.close("the connection to the host has ended");
      resolve(reason);
    });
  });

  const { frames, directories } = await new Promise<Pick<HostConnection, "frames" | "directories">>(
    (resolve, reject) => {
      void ended.then((end) => reject(new PlatformCallError("closed", `the host didn't take this page (${end})`)));
      let frameSocket: Promise<FrameSocket>;
      calls.addEventListener("message", ({ data }: MessageEvent<ArrayBuffer | string>) => {
        if (typeof data !== "string") return callsInOrder.receive(new Uint8Array(data));
        const notice = JSON.parse(data) as HostNotice;
        if (notice.type === "session") {
          session = notice.session;
          frameSocket = openFrameSocket(`${socketBase}frames/${session}`, calls);
        } else if (notice.type === "ready") {
          void frameSocket.then((opened) => resolve({ frames: opened, directories: notice.directories }));
        } else if (notice.type === "fetch") {
          const { number, isCall } = notice;
          const fetched = fetchFrame(`${base}messages/${session}/${number}`);
          // A caller waits for this message: when it is lost, the connection counts as broken.
          callsInOrder.receiveLater(fetched, isCall, () => calls.close());
          fetched.then(
            () => tell({ type: "fetched", number }),
            () => {},
          );
        } else {
          reason = notice.reason;
          void Promise.allSettled(savers.map(async (save) => save())).then(() => calls.close());
        }
      });
    },
  );
  return { messenger, frames, directories, ended, onEnding: (save) => savers.push(save) };
}

/** Lets calls wait for an earlier one that is still being fetched; replies pass. */
class CallQueue {
  readonly #deliver: (frame: Uint8Array) => void;
  #waiting = 0;
  #last: Promise<void> = Promise.resolve();

  constructor(deliver: (frame: Uint8Array) => void) {
    this.#deliver = deliver;
  }

  receive(frame: Uint8Array): void {
    if (this.#waiting === 0 || !isCallFrame(frame)) this.#deliver(frame);
    else this.receiveLater(Promise.resolve(frame), true, () => {});
  }

  receiveLater(frame: Promise<Uint8Array>, isCall: boolean, lost: () => void): void {
    if (!isCall) {
      frame.then(this.#deliver).catch(lost);
      return;
    }
    this.#waiting++;
    const before = this.#last;
    const deliver = async () => {
      const bytes = await frame;
      await before;
      this.#waiting--;
      this.#deliver(bytes);
    };
    this.#last = deliver().catch(lost);
  }
}

function openFrameSocket(address: string, calls: WebSocket): Promise<FrameSocket> {
  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  // Neither socket is of use without the other.
  socket.addEventListener("close", () => calls.close());
  calls.addEventListener("close", () => socket.close());
  const frames: FrameSocket = {
    isBehind: false,
    send: (message) => socket.send(message as Uint8Array<ArrayBuffer>),
    listen(listener) {
      const receive = ({ data }: MessageEvent<ArrayBuffer>) => listener(new Uint8Array(data));
      socket.addEventListener("message", receive);
      return () => socket.removeEventListener("message", receive);
    },
  };
  return new Promise((resolve) => socket.addEventListener("open", () => resolve(frames)));
}

async function postFrame(address: string, frame: Uint8Array): Promise<void> {
  const body = new Blob([frame as Uint8Array<ArrayBuffer>]);
  const response = await tryTwice(() => fetch(address, { method: "POST", body }));
  if (!response.ok) throw new PlatformCallError("failed", `the host refused a large message (${response.status})`);
}

function fetchFrame(address: string): Promise<Uint8Array> {
  return tryTwice(async () => {
    const response = await fetch(address);
    if (!response.ok) throw new PlatformCallError("failed", `a large message is gone (${response.status})`);
    return new Uint8Array(await response.arrayBuffer());
  });
}

/** The browser cuts requests short when the machine changes its network, even those to the machine itself. */
async function tryTwice<T>(attempt: () => Promise<T>): Promise<T> {
  try {
    return await attempt();
  } catch {
    return attempt();
  }
}
