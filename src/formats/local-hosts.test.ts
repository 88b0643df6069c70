/*
 * Holds one list of hosts that must count as local and one that must not, written in the many
 * forms an address can take.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { isLocalNetworkHost } from "./local-hosts.ts";

const local = [
  "LOCALHOST.",
  "app.localhost",
  "printer.local",
  "router",
  "0x",
  "123456",
  "127.1",
  "0x7F.0.0.1",
  "0177.0.0.1",
  "2130706433",
  "10.1.2.3",
  "169.254.0.1",
  "172.31.0.1",
  "192.0.0.8",
  "192.168.1",
  "198.19.0.1",
  "100.64.0.1",
  "[::]",
  "::1",
  "[fe80::1%wlan0]",
  "fe90::1",
  "febf::1",
  "fec0::1",
  "feff::1",
  "fd00::1",
  "[::ffff:192.168.1.2]",
  "::ffff:7f00:1",
  "::10.0.0.1",
  "[64:ff9b::a00:1]",
];
const remote = [
  "",
  ".",
  "example.com",
  "local.example",
  "99999999999",
  "08",
  "1.2.3.4.5",
  "1..2",
  "256.1",
  "8.8.8.8",
  "100.63.0.1",
  "172.32.0.1",
  "192.0.1.1",
  "0x8.8.8.8",
  "[::ffff:8.8.8.8]",
  "2001:db8::1",
  "64:ff9b::808:808",
  "ff02::1",
  "fe00::1",
  "::2:0:0:1",
  "1::2::3",
  "1:2:3:4:5:6:7",
  "fe80::12345",
];

test("hosts of this device and its network are found in every form", () => {
  // Filtering first makes a failure list the very hosts that were misjudged.
  assert.deepEqual(
    local.filter((host) => !isLocalNetworkHost(host)),
    [],
  );
  assert.deepEqual(remote.filter(isLocalNetworkHost), []);
});
