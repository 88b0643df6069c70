import { createRoot } from "react-dom/client";
import { EngineHost } from "../browser/engine-host.ts";
import { connectAppShell } from "../platform/app-shell.ts";
import { connectPageView } from "../platform/engine/view/view-link.ts";
import { connectToHost } from "../platform/host-connection.ts";
import type { ConnectionEnd } from "../platform/host-protocol.ts";
import { createPagePlatform } from "../platform/page-platform.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { NavigatorView } from "../toolkit/navigator.tsx";
import { installPageDevice } from "../toolkit/page-device.tsx";
import { ConnectionEnded } from "./connection-ended.tsx";
import { SimpleBrowser } from "./simple-browser.tsx";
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
  connectPageView(platform);
  EngineHost.start(platform.messenger);
  root.render(<NavigatorView home={<SimpleBrowser />} />);
} catch (error) {
  console.error(error);
  showEnd("gone");
}
