import { realpathSync } from "node:fs";
import type { IncomingHttpHeaders } from "node:http";
import type { Socket } from "node:net";
import type { PlayerCalls, PlayerListener } from "../../src/platform/media/media-calls.ts";
import { MessageLink } from "../../src/platform/message-link.ts";
import { remoteService, serveService } from "../../src/platform/remote-service.ts";
import { errorText } from "../../src/toolkit/error-reporter.ts";

/** The first message of the process. */
export interface PlayerStart {
  /** Why it can't play anything. */
  readonly failure: string | null;
}

/** Comes with the socket on which a page wants the pictures. */
export interface PictureRequest {
  readonly headers: IncomingHttpHeaders;
  readonly head: Uint8Array;
}

/** The program of one player. Its arguments are the folders of which it plays files, and it ends with the host. */
async function main(folders: readonly string[]): Promise<void> {
  const { FilmPlayer } = await import("./film-player.node.ts");
  const { PictureStream } = await import("./picture-stream.node.ts");
  const link = new MessageLink((frame) => void process.send!(frame));
  const listener = remoteService<PlayerListener>(link, "listener");
  const player = new FilmPlayer({
    folders: folders.map((folder) => realpathSync(folder)),
    tell: (run, news) => listener.tell(run, news).catch(() => {}),
    pictureReady: () => pictures.show(),
  });
  const pictures = new PictureStream((surface) => player.mpv.draw(surface));
  serveService<PlayerCalls>(link, "player", player);
  process.on("message", (message: Uint8Array | PictureRequest, socket?: Socket) => {
    if (message instanceof Uint8Array) link.receive(message);
    else if (socket) pictures.open(message, socket, Buffer.from(message.head));
  });
}

process.on("disconnect", () => process.exit());
let failure: string | null = null;
try {
  await main(process.argv.slice(2));
} catch (error) {
  failure = errorText(error);
}
process.send!({ failure } satisfies PlayerStart, undefined, undefined, () => failure !== null && process.exit());
