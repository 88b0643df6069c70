import { createRoot } from "react-dom/client";
import { BrowserPage } from "../browser/browser-page.tsx";
import { connectPageView } from "../platform/engine/view/view-link.ts";
import { connectToHost } from "../platform/host-connection.ts";
import type { ConnectionEnd } from "../platform/host-protocol.ts";
import { createPagePlatform } from "../platform/page-platform.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { systemClock } from "../toolkit/clock.ts";
import { installPageDevice } from "../toolkit/page-device.tsx";
import { ConnectionEnded } from "./connection-ended.tsx";
import { RootApp } from "./root-app.tsx";
import { StartUpError, startUp } from "./start-up.ts";
import { StartUpFailed } from "./start-up-failed.tsx";
import "./app.css";

installPageDevice();
const base = new URL(".", location.href).href;
const root = createRoot(document.getElementById("app")!);
let hasEnded = false;
const showEnd = (end: ConnectionEnd) => {
  hasEnded = true;
  root.render(<ConnectionEnded end={end} address={base} />);
};

try {
  const connection = await connectToHost(base);
  connection.onEnding(() => appLifecycle.detach());
  void connection.ended.then(showEnd);
  const platform = createPagePlatform(connection, base);
  connectPageView(platform);
  const parts = await startUp(platform, import.meta.env.NIMBREL_API_ENV ?? "prod");
  const page = <BrowserPage services={{ ...parts, clock: systemClock, lifecycle: appLifecycle, sections: {} }} />;
  if (!hasEnded) root.render(<RootApp settings={parts.settings} home={page} />);
} catch (error) {
  console.error(error);
  // Without the host nothing else could have succeeded.
  if (error instanceof StartUpError && !hasEnded) root.render(<StartUpFailed error={error} />);
  else if (!hasEnded) showEnd("gone");
}
