// `npm test`: every check, on a machine that may have nothing but Node and npm yet.
import { existsSync } from "node:fs";
import path from "node:path";
import { installChromium, installPackages, nodePath, root, run } from "./setup.mjs";

installPackages();
installChromium();
const bin = (name) => path.join(root, "node_modules", ".bin", name);

run(bin("biome"), ["ci", "--error-on-warnings", ...(process.stdout.isTTY ? [] : ["--colors=off"]), "."]);
for (const part of ["logic", "page", "node"]) run(bin("tsc"), ["-p", `tsconfig.${part}.json`]);
run(nodePath, ["--test", "src/**/*.test.ts", "host/**/*.test.ts", "tools/**/*.test.ts"]);
if (existsSync(path.join(root, "playwright.config.ts"))) {
  run(nodePath, [bin("vite"), "build", "--logLevel", "warn"]);
  run(nodePath, [bin("playwright"), "test"]);
}
