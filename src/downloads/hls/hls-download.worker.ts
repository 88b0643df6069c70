import { serveDownloadEngine } from "../engine-worker.node.ts";
import { HlsDownloadEngine } from "./hls-download-engine.node.ts";

export default serveDownloadEngine(new HlsDownloadEngine());
