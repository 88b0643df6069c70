/*
 * Brings the page up: colours, device and language first, then the connection to the host, the
 * app's parts on top of it, and at last the drawing. One React root serves the app, the failure
 * page and the closing page. Since the connection may end at any await, `hasEnded` decides who may
 * still draw on that root.
 */
import { createRoot } from "react-dom/client";
import { AccountScope } from "../account/account-scope.tsx";
import type { AccountUser } from "../account/account-user.ts";
import { pageDeviceFacilities } from "../analytics/page-device-facilities.tsx";
import { AccountHomePane } from "../member/account-home-pane.tsx";
import { connectPageView } from "../platform/engine/view/view-link.ts";
import { connectToHost } from "../platform/host-connection.ts";
import type { ConnectionEnd } from "../platform/host-protocol.ts";
import { createPagePlatform } from "../platform/page-platform.ts";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { installPageDevice } from "../toolkit/page-device.tsx";
import { isPictureWithin } from "../toolkit/pictures.tsx";
import { resolveLocale } from "./app-locale.ts";
import { ConnectionEnded } from "./connection-ended.tsx";
import { showRememberedBrightness } from "./remembered-brightness.tsx";
import { RootApp } from "./root-app.tsx";
import { StartUpError, startUp, timed } from "./start-up.ts";
import { StartUpFailed } from "./start-up-failed.tsx";
import "./app.css";

const MAX_ICON_PIXELS = 1024 * 1024;
const LONGEST_DRAWING_MS = 2_000;

// Comes before the first await, so that the page has its colours while the connection is being
// made.
showRememberedBrightness();
installPageDevice();
// Until the settings are there, only the device can tell.
document.documentElement.lang = resolveLocale(null, deviceFacts.value.locales).toString();
/**
 * The folder of the page, without file name, query or hash: `/app/index.html?a=1` gives `/app/`.
 */
const base = new URL(".", location.href).href;
const root = createRoot(document.getElementById("app")!);
/**
 * Set once and never cleared. Without it a start-up that finishes or fails late would draw over
 * the closing page.
 */
let hasEnded = false;
const showEnd = (end: ConnectionEnd) => {
  hasEnded = true;
  root.render(<ConnectionEnded end={end} address={base} />);
};

/**
 * Resolves only after the app has been drawn, which needs the result of `startUp`. Start-up must
 * therefore not await it before returning, or both would wait forever.
 */
const shown = Promise.withResolvers<void>();

try {
  const connection = await timed("connection", () => connectToHost(base));
  connection.onEnding(() => appLifecycle.detach());
  // Attached before start-up, so that an end in the middle of it is shown too.
  void connection.ended.then(showEnd);
  const platform = createPagePlatform(connection, base);
  connectPageView(platform);
  const parts = await startUp(platform, {
    apiEnvironment: import.meta.env.NIMBREL_API_ENV || "prod",
    partnerAds: import.meta.env.NIMBREL_PARTNER_ADS ?? "",
    isIcon: (bytes) => isPictureWithin(MAX_ICON_PIXELS, bytes),
    device: pageDeviceFacilities,
    shown: shown.promise,
  });
  if (!hasEnded) {
    const { services } = parts.member;
    // Made once, outside any component: a new function at each drawing would be a new component
    // type to React, and the pane would lose its state.
    const Pane = ({ user }: { user: AccountUser }) => <AccountHomePane user={user} services={services} />;
    root.render(
      <AccountScope manager={parts.accounts} Pane={Pane} lifecycle={appLifecycle}>
        <RootApp parts={parts} />
      </AccountScope>,
    );
    // Waits for an idle moment, but at most 2,000 ms on a busy page.
    requestIdleCallback(() => shown.resolve(), { timeout: LONGEST_DRAWING_MS });
  }
} catch (error) {
  console.error(error);
  // Without the host nothing else could have succeeded.
  if (error instanceof StartUpError && !hasEnded) root.render(<StartUpFailed error={error} />);
  else if (!hasEnded) showEnd("gone");
}
