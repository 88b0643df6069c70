import { NodeFiles } from "./files.node.ts";

/** Replaces a file again and again until it is killed, for the test of what is then left. */
const files = new NodeFiles();
for (let version = 0; ; version = (version + 1) % 256) {
  await files.writeAtomic(process.argv[2]!, new Uint8Array(3_000_000).fill(version));
  if (version === 1) console.log("writing");
}
