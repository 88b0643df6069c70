/*
 * Runs a MediaGateway in a background worker: one messenger carries the calls that come in for
 * "gateway" and those that the gateway makes to "help", while the HTTP client lives here, beside
 * it.
 */
import type { WorkerMain } from "../../../src/platform/background-workers.node.ts";
import { NodeHttpClient } from "../../../src/platform/http.node.ts";
import { remoteService, serveService } from "../../../src/platform/remote-service.ts";
import type { GatewayCalls, GatewayHelp } from "./gateway-calls.ts";
import { MediaGateway } from "./media-gateway.node.ts";

const main: WorkerMain = ({ messenger, http, onStop }) => {
  const client = new NodeHttpClient(http);
  const gateway = new MediaGateway(client, remoteService<GatewayHelp>(messenger, "help"));
  serveService<GatewayCalls>(messenger, "gateway", gateway);
  onStop(() => gateway.stop());
  onStop(() => client.close());
};

export default main;
