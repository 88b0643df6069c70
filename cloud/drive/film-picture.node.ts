import { Mpv, Surface } from "../../host/media/libmpv.node.ts";

/** What the program answers with. */
export interface FilmPicture {
  readonly width: number;
  readonly height: number;
  /** Four bytes for each pixel. */
  readonly pixels: Uint8Array;
}

const options: Readonly<Record<string, string>> = {
  vo: "libmpv",
  ao: "null",
  aid: "no",
  sid: "no",
  config: "no",
  terminal: "no",
  "load-scripts": "no",
  ytdl: "no",
  // Whatever the file pretends to be, it may lead to no other one.
  demuxer: "lavf",
  "demuxer-lavf-o": "protocol_whitelist=[data]",
  "autoload-files": "no",
  "video-rotate": "no",
  "osd-level": "0",
  "sub-visibility": "no",
  "demuxer-max-bytes": "32MiB",
  // Films begin in the dark.
  pause: "yes",
  "keep-open": "yes",
  start: "10%",
  hwdec: "no",
};

/**
 * Draws one picture of a film, which fits into a square, and ends. Films come from anywhere and may end the library's
 * process with them, so this is a program of its own.
 */
function main([film = "", longestSide = ""]: readonly string[]): void {
  let isShown = false;
  const draw = () => {
    const size = [mpv.get("dwidth"), mpv.get("dheight")].map(Number);
    const [width = 0, height = 0] = size;
    if (!isShown || !(width > 0 && height > 0)) return;
    const scale = Math.min(Number(longestSide) / Math.max(width, height), 1);
    const surface = new Surface(Math.max(Math.round(width * scale), 1), Math.max(Math.round(height * scale), 1), 0);
    mpv.draw(surface);
    const picture: FilmPicture = { width: surface.width, height: surface.height, pixels: surface.bytes };
    process.send!(picture, undefined, undefined, () => process.exit());
  };
  const mpv = new Mpv(options, {
    hear({ type }) {
      if (type === "end") process.exit();
      if (type === "shown") isShown = true;
    },
    heardAll: draw,
    pictureReady: draw,
  });
  mpv.command("loadfile", film);
}

process.on("disconnect", () => process.exit());
main(process.argv.slice(2));
