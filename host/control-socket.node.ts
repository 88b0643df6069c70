import { once } from "node:events";
import { rmSync } from "node:fs";
import { createConnection, createServer, type Socket } from "node:net";
import { PlatformCallError } from "../src/platform/platform-call-error.ts";
import { socketPathIn } from "../src/platform/socket-path.node.ts";
import { errorText, reportError } from "../src/toolkit/error-reporter.ts";

/**
 * Answers requests from this machine, JSON values both ways, until the returned function is called.
 *
 * The socket lies in the data folder, where only its owner can connect. One that an ended host has left
 * there is replaced.
 */
export async function serveControl(folder: string, handle: (request: unknown) => unknown): Promise<() => void> {
  const socketPath = socketPathOf(folder);
  rmSync(socketPath, { force: true });
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    answer(socket, handle).catch((error: unknown) => reportError(error, "control socket"));
  });
  server.listen(socketPath);
  await once(server, "listening");
  return () => server.close();
}

/** Asks the host that uses this data folder. */
export async function askRunningHost(folder: string, request: unknown): Promise<unknown> {
  const socket = createConnection({ path: socketPathOf(folder), allowHalfOpen: true });
  socket.end(JSON.stringify(request));
  const reply = JSON.parse(await textOf(socket)) as { result?: unknown; error?: string };
  if (reply.error !== undefined) throw new PlatformCallError("failed", reply.error);
  return reply.result;
}

const socketPathOf = (folder: string) => socketPathIn(folder, "host.sock", "NIMBREL_DATA");

async function answer(socket: Socket, handle: (request: unknown) => unknown): Promise<void> {
  socket.on("error", () => socket.destroy());
  let reply: unknown;
  try {
    reply = { result: (await handle(JSON.parse(await textOf(socket)))) ?? null };
  } catch (error) {
    reply = { error: errorText(error) };
  }
  socket.end(JSON.stringify(reply));
}

/** Reads all that the other side sends. Unlike a loop over the socket, this leaves it open for the answer. */
function textOf(socket: Socket): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = "";
    socket.setEncoding("utf8").on("data", (piece: string) => {
      text += piece;
    });
    socket.once("end", () => resolve(text));
    socket.once("error", reject);
  });
}
