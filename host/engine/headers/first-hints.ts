import type { Protocol } from "devtools-protocol";
import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import { isThisMachine } from "./this-machine.ts";

/**
 * Has the first request of a new window tell of the same device as all later ones. Chromium writes it before it knows
 * what to tell, and would call the phone a computer: sites then send pages that don't fit.
 *
 * To be called before the page begins.
 */
export function correctFirstHints(
  session: CdpSession,
  url: string,
  { userAgentMetadata }: Protocol.Emulation.SetUserAgentOverrideRequest,
): void {
  const { protocol, hostname } = URL.parse(url) ?? {};
  // Servers to which others could listen aren't told.
  if (protocol !== "https:" && !isThisMachine(hostname ?? "")) return;
  const { brands, mobile, platform } = userAgentMetadata!;
  const add = (headers: Protocol.Network.Headers) => session.post("Network.setExtraHTTPHeaders", { headers });
  add({
    "Sec-CH-UA": brands!.map(({ brand, version }) => `"${brand}";v="${version}"`).join(", "),
    "Sec-CH-UA-Mobile": mobile ? "?1" : "?0",
    "Sec-CH-UA-Platform": `"${platform}"`,
  });
  const stop = session.on("Network.requestWillBeSent", () => {
    stop();
    add({});
  });
}
