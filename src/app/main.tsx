import { createRoot } from "react-dom/client";
import { connectAppShell } from "../platform/app-shell.ts";
import { connectToHost } from "../platform/host-connection.ts";
import type { ConnectionEnd } from "../platform/host-protocol.ts";
import { createPagePlatform } from "../platform/page-platform.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { installPageDevice } from "../toolkit/page-device.tsx";
import { ConnectionEnded } from "./connection-ended.tsx";
import "./app.css";

installPageDevice();
const base = new URL(".", location.href).href;
const root = createRoot(document.getElementById("app")!);
const showEnd = (end: ConnectionEnd) => root.render(<ConnectionEnded end={end} address={base} />);

try {
  const connection = await connectToHost(base);
  connection.onEnding(() => appLifecycle.detach());
  void connection.ended.then(showEnd);
  const platform = createPagePlatform(connection, base);
  connectAppShell(platform.messenger);
  root.render(<p>{platform.directories.support}</p>);
} catch (error) {
  console.error(error);
  showEnd("gone");
}
