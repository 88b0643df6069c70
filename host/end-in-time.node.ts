import { type ChildProcess, spawn } from "node:child_process";
import type { Socket } from "node:net";

/**
 * Lets a process take some seconds to end, from when the returned function is called or this process has ended, and then
 * ends it by force. A small program sees to it, since whoever kills this process gives it no time for anything.
 */
export function endInTime(child: ChildProcess, seconds = 15): () => void {
  const { pid } = child;
  if (pid === undefined) return () => {};
  const script = `read _; for _ in $(seq ${seconds}); do sleep 1; kill -0 ${pid} || exit; done; kill -9 ${pid}`;
  // Detached, since Ctrl+C would end it first.
  const watcher = spawn("/bin/sh", ["-c", script], { stdio: ["pipe", "ignore", "ignore"], detached: true });
  const input = watcher.stdin as Socket;
  for (const one of [watcher, input]) one.on("error", () => {}).unref();
  const begin = () => void input.end();
  child.once("exit", begin);
  return begin;
}
