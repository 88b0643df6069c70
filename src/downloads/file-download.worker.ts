/*
 * Makes the engine for plain files answer transfer calls in a worker.
 */
import { serveDownloadEngine } from "./engine-worker.node.ts";
import { FileDownloadEngine } from "./file-download-engine.node.ts";

export default serveDownloadEngine(new FileDownloadEngine());
