// `npm start`: sets up what is missing, builds what has changed and runs the app's host.
import { spawn } from "node:child_process";
import { buildPage, installPackages, installPrograms, nodePath, programEnvironment, root } from "./setup.mjs";

installPackages();
installPrograms();
buildPage();

const host = spawn(nodePath, ["host/main.node.ts", ...process.argv.slice(2)], {
  cwd: root,
  // The host ends with this process, also when somebody kills that.
  stdio: ["inherit", "inherit", "inherit", "ipc"],
  env: programEnvironment(),
});
// The terminal sends Ctrl+C to both: this process stays until the host has ended in good order.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => host.kill(signal));
host.on("exit", (code) => process.exit(code ?? 1));
