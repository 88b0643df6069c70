/*
 * Serves an `HlsEngine` with its usual limits as the worker's default export.
 */
import { serveDownloadEngine } from "../engine-worker.node.ts";
import { HlsEngine } from "./hls-engine.node.ts";

export default serveDownloadEngine(new HlsEngine());
