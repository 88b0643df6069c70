/*
 * Checks film playback end to end: ffmpeg makes short films in a temporary folder, and a local
 * HTTP server hands them out whole, broken, refused or wrapped in playlists. Each test drives a
 * PlayerController, whose calls go through a linked pair of messengers to one FilmPlayers that
 * forks real player processes. The tests share the folder, the servers, that FilmPlayers and the
 * flag isTrapped, which a second server sets as soon as anything asks it for something. Setup runs
 * at the top level in a fixed order, since the films derive from film.mp4 and the playlists need
 * the ports of servers that already listen.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { after, type TestContext, test } from "node:test";
import { WebSocket } from "undici";
import { PICTURE_HEAD } from "../../src/platform/media/media-calls.ts";
import { linkedMessengers } from "../../src/platform/message-link.ts";
import { playbackProcesses } from "../../src/player/playback-library.ts";
import { fileUriOf, PlaybackSource } from "../../src/player/playback-source.ts";
import { PlayerController } from "../../src/player/player-controller.ts";
import type { PlayerSnapshot } from "../../src/player/player-snapshot.ts";
import { setLineSink } from "../../src/toolkit/error-reporter.ts";
import type { PageSession } from "../page-session.node.ts";
import { FilmPlayers } from "./film-players.node.ts";

setLineSink(() => {});
const folder = mkdtempSync(path.join(os.tmpdir(), "nimbrel-films-"));
const file = (name: string) => path.join(folder, name);
const make = (...words: string[]) => execFileSync("ffmpeg", ["-v", "error", "-y", ...words], { cwd: folder });
/**
 * Twelve seconds of a 128x72 test picture at 10 pictures a second, and a tone of the same length.
 * The tests' sizes and positions follow from these numbers.
 */
const [pictures, sound] = ["testsrc=s=128x72:r=10:d=12", "sine=d=12"].map((source) => ["-f", "lavfi", "-i", source]);
// faststart puts the film's index at the front, so the half that "/half" sends still holds it and
// playback can begin before the break.
make(...pictures!, ...sound!, "-c:v", "mpeg4", "-b:v", "2M", "-movflags", "+faststart", "film.mp4");
// Copies the coded pictures as they are, 128x72, and adds a mark to turn them. A player that heeds
// it reports 72x128.
make("-i", "film.mp4", "-c", "copy", "-metadata:s:v", "rotate=90", "upright.mp4");
writeFileSync(file("words.srt"), "1\n00:00:00,000 --> 00:00:09,000\nWords\n");
/**
 * The maps give one video, the same sound twice and the subtitles. Just the first sound gets a
 * title, and disposition 0 keeps the subtitles from being the default, so they start out
 * unselected.
 */
const tracks = ["-map", "0", "-map", "0:a", "-map", "1", "-metadata:s:a:0", "title=Deutsch", "-disposition:s:0", "0"];
make("-i", "film.mp4", "-i", "words.srt", ...tracks, "-c:v", "copy", "tracks.mkv");
// A key picture every 10 pictures is one a second, which lets the film be cut at exactly 4 and 8
// seconds: pieces0.ts to pieces2.ts.
make("-i", "film.mp4", "-c:v", "libx264", "-g", "10", "-hls_time", "4", "-hls_playlist_type", "vod", "pieces.m3u8");
// These subtitles last until 30 s, while the pictures and sound of the film end at 12 s.
writeFileSync(file("late.srt"), "1\n00:00:01,000 --> 00:00:30,000\nThe end\n");
make("-i", "film.mp4", "-i", "late.srt", "-c:v", "copy", "late.mkv");
writeFileSync(file("film.txt"), "No film at all");
const film = readFileSync(file("film.mp4"));
const late = readFileSync(file("late.mkv"));

/**
 * The start of a playlist up to the address of its first piece. Without an ENDLIST line after
 * that, the playlist counts as live.
 */
const stream = "#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\n";
/**
 * Answers by path. Those that name trap, named or site read them at the time of a request, so
 * these may be declared further down.
 */
const answers: Readonly<Record<string, (response: ServerResponse) => unknown>> = {
  "/film": (response) => response.end(film),
  "/half": (response) => {
    // Promises the full length but cuts the connection after half of it, so the player can tell a
    // break from a short film. Asking again brings the same half.
    response.writeHead(200, { "content-length": film.length });
    response.write(film.subarray(0, film.length / 2), () => response.destroy());
  },
  "/late": (response) => {
    // Takes the first number of the range: "bytes=500-" gives 500, and a request without a range
    // gives 0.
    const start = Number(/\d+/.exec(response.req.headers.range ?? "0"));
    // The last position in a content range is inclusive, hence the length less one.
    response.writeHead(206, { "content-range": `bytes ${start}-${late.length - 1}/${late.length}` });
    response.end(late.subarray(start));
  },
  "/silent": () => {},
  "/busy": (response) => response.writeHead(503).end(),
  "/refused": (response) => response.writeHead(403).end(),
  // A hostile site gives these as films, to have the player ask another server.
  "/list": (response) => response.end(`#EXTM3U\n#EXTINF:9,\n${trap}\n`),
  "/cuts": (response) => response.end(`# mpv EDL v0\n${trap}\n`),
  "/stream": (response) => response.end(`${stream}${fileUriOf(file("film.mp4"))}\n#EXT-X-ENDLIST\n`),
  "/hidden": (response) => response.end(`${stream.trimEnd()}\r${trap}\n#EXT-X-ENDLIST\n`),
  "/pieces": (response) => response.end(readFileSync(file("pieces.m3u8"))),
  "/pieces0.ts": (response) => response.end(readFileSync(file("pieces0.ts"))),
  "/pieces1.ts": (response) => response.writeHead(403).end(),
  "/pieces2.ts": (response) => response.writeHead(403).end(),
  "/tracks": (response) => response.end(`#EXTM3U\n${named}\n#EXT-X-STREAM-INF:BANDWIDTH=9,SUBTITLES="s"\n/pieces\n`),
  "/words": (response) => response.end(`${stream}/words.vtt\n#EXT-X-ENDLIST\n`),
  "/words.vtt": (response) => response.end("WEBVTT\n\n00:00.000 --> 00:09.000\n<i>Words</i>\n"),
  "/live": (response) => response.end(`${stream}/nothing.ts\n`),
};
const server = createServer((request, response) => {
  // A player asks as if of a proxy.
  const answer = answers[request.url!.replace(site, "")];
  if (answer) answer(response);
  else response.writeHead(404).end();
});
const site = await listen(server);
/**
 * Never set back, so one request to the other server fails each later check of it as well.
 */
let isTrapped = false;
const other = createServer((_, response) => {
  isTrapped = true;
  response.end();
});
const trap = `${await listen(other)}/trap`;

/**
 * Two subtitle tracks for the group "s" that "/tracks" refers to. The second one's address is the
 * trap, so listing it must be possible without fetching it.
 */
const named = [
  ["中文", "/words"],
  ["Elsewhere", trap],
]
  .map(([name, uri]) => `#EXT-X-MEDIA:TYPE=SUBTITLES,GROUP-ID="s",NAME="${name}",LANGUAGE="zh",URI="${uri}"`)
  .join("\n");

/**
 * Port 0 lets the system pick a free port, which can be read only once the server listens.
 */
async function listen(server: Server): Promise<string> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

const [page, native] = linkedMessengers();
const endings: (() => unknown)[] = [];
/**
 * Has just the two members that attach uses. The callbacks gathered in endings stand for the end
 * of the page.
 */
const session = { messenger: native, onEnd: (end: () => unknown) => endings.push(end) };
const players = new FilmPlayers([folder]);
players.attach(session as unknown as PageSession);
// The path without its slash is the player's key. When no player takes the socket, it is closed
// here, or the client would wait on it.
server.on("upgrade", (request, socket, head) => {
  if (!players.showPictures(request.url!.slice(1), request, socket, head)) socket.destroy();
});
const processes = playbackProcesses(page);
// The players end first, because they may still be reading from the server and the folder.
after(async () => {
  for (const end of endings) await end();
  server.close();
  server.closeAllConnections();
  other.close();
  rmSync(folder, { recursive: true });
});

/**
 * Call until before the step that brings the awaited state, as it sees no snapshot from before the
 * call. It has no time limit of its own.
 */
function openPlayer(t: TestContext, networkTimeoutMs = 45_000) {
  const player = new PlayerController({ networkTimeoutMs, processes });
  t.after(() => player.dispose());
  /** The first snapshot that passes. */
  const until = (test: (snapshot: PlayerSnapshot) => boolean) =>
    new Promise<PlayerSnapshot>((resolve) => {
      const end = player.states.listen((snapshot) => {
        if (!test(snapshot)) return;
        end();
        resolve(snapshot);
      });
    });
  return { player, until };
}

/**
 * Failures of the connection are "network", sources that are absent or withheld are "sourceGone",
 * and content that isn't a film or leads elsewhere is "unsupported".
 */
const failures: [what: string, uri: string, kind: string][] = [
  ["a server that isn't there", "http://127.0.0.1:9/film", "network"],
  ["a server that says nothing", `${site}/silent`, "network"],
  ["a live stream of which nothing comes", `${site}/live`, "network"],
  ["a server that is busy", `${site}/busy`, "network"],
  ["a stream that breaks off for good", `${site}/half`, "network"],
  ["what the server doesn't have", `${site}/nothing`, "sourceGone"],
  ["what the server doesn't give", `${site}/refused`, "sourceGone"],
  ["a file that is gone", fileUriOf(file("gone.mp4")), "sourceGone"],
  ["a file that isn't the app's", "file:///etc/hostname", "sourceGone"],
  ["a folder", fileUriOf(folder), "sourceGone"],
  ["a text", fileUriOf(file("film.txt")), "unsupported"],
  ["another machine", "https://films.example/film.mp4", "unsupported"],
  ["a list of other films", `${site}/list`, "unsupported"],
  ["a list of cuts from other films", `${site}/cuts`, "unsupported"],
  ["a stream made of this machine's files", `${site}/stream`, "unsupported"],
  ["a stream that hides where its pieces come from", `${site}/hidden`, "unsupported"],
];
for (const [what, uri, kind] of failures) {
  test(`${what} is an error of the kind ${kind}`, async (t) => {
    // Only a network's failures may need the player to lose its patience.
    const { player, until } = openPlayer(t, kind === "network" ? 2000 : undefined);
    // Waiting for "ended" too makes a source that wrongly plays through fail the check below
    // instead of hanging the test.
    const failed = until(({ status }) => status === "error" || status === "ended");
    await player.open(new PlaybackSource({ uri }));
    assert.equal((await failed).error?.kind, kind);
    assert.ok(!isTrapped);
  });
}

test("a film plays from where it shall to its end, and once more", async (t) => {
  const { player, until } = openPlayer(t);
  // Both waits begin before the film opens: from 9 s at triple speed, the remaining 3 s pass in
  // about one.
  const [begun, ended] = [
    until(({ position, videoSize }) => position > 9000 && videoSize !== null),
    until(({ status }) => status === "ended"),
  ];
  await player.setRate(3);
  await player.open(new PlaybackSource({ uri: `${site}/film` }), 9000);
  const { videoSize, duration, rate } = await begun;
  assert.deepEqual([videoSize, duration, rate], [{ width: 128, height: 72 }, 12_000, 3]);
  assert.ok((await ended).position > 11_000);
  // Starts listening after the end was reached, so a position below 5000 can only come from the
  // second run.
  const again = until(({ status, position }) => status === "playing" && position < 5000);
  await player.play();
  await again;
});

test("a film whose subtitles outlast its pictures has an end, too", async (t) => {
  const { player, until } = openPlayer(t);
  const ended = until(({ status }) => status === "ended" || status === "error");
  await player.open(new PlaybackSource({ uri: `${site}/late` }), 10_000);
  const { error, position, duration } = await ended;
  assert.equal(error, null);
  assert.ok(position > 11_000 && duration > 29_000);
});

test("a stream whose later pieces are refused isn't over, wherever one goes on", async (t) => {
  const { player, until } = openPlayer(t);
  // The first piece covers 0 to 4 s and the others are refused. From 3000 the film plays on to
  // about 4000 and fails there; 6000 lies inside a refused piece and must fail near 6000. The
  // repeated 3000 opens the stream again after a failure.
  for (const start of [3000, 3000, 6000]) {
    const failed = until(({ status }) => status === "error" || status === "ended");
    await player.open(new PlaybackSource({ uri: `${site}/pieces` }), start);
    const { error, position } = await failed;
    assert.equal(error?.kind, "network");
    assert.ok(position >= start && position < start + 2000, `at ${position}`);
  }
});

test("an upright film stands upright, and its tracks can be chosen", async (t) => {
  const { player, until } = openPlayer(t);
  const shown = until(({ videoSize }) => videoSize !== null);
  await player.open(new PlaybackSource({ uri: fileUriOf(file("upright.mp4")) }));
  assert.deepEqual((await shown).videoSize, { width: 72, height: 128 });

  // The upright film was 72 wide, so a width of 128 shows that the second film has taken over.
  const other = until(({ videoSize }) => videoSize?.width === 128);
  await player.open(new PlaybackSource({ uri: fileUriOf(file("tracks.mkv")) }));
  await other;
  assert.deepEqual(
    player.tracks().map(({ kind, title, selected }) => [kind, title, selected]),
    [
      ["audio", "Deutsch", true],
      ["audio", null, false],
      ["subtitle", null, false],
    ],
  );
  // Subscribed before the track is chosen, so that the change can't slip by.
  const text = new Promise<void>((resolve) => player.subtitle.subscribe(resolve));
  await player.selectTrack(player.tracks()[2]!);
  await text;
  assert.equal(player.subtitle.value, "Words");
});

test("the subtitles that a stream names can be chosen, and stay when it is opened again", async (t) => {
  const { player, until } = openPlayer(t);
  const subtitles = () => player.tracks().filter(({ kind }) => kind === "subtitle");
  // The snapshot itself is ignored; each one is merely an occasion to look at the tracks again.
  const listed = until(() => subtitles().length > 0);
  await player.open(new PlaybackSource({ uri: `${site}/tracks` }));
  await listed;
  // The words stand over the first seconds, which a busy machine may take to choose them.
  await player.pause();
  assert.deepEqual(
    subtitles().map(({ title }) => title),
    ["中文", "Elsewhere"],
  );
  // Looks once by itself after subscribing, since words that already stand there bring no further
  // change.
  const untilWords = () =>
    new Promise<void>((resolve) => {
      const look = () => player.subtitle.value === "Words" && resolve();
      player.subtitle.subscribe(look);
      look();
    });
  // Chooses the track with the trap's address first. The player must get over it, show the words
  // of the other track, and never have asked the other server.
  await player.selectTrack(subtitles()[1]!);
  await player.selectTrack(subtitles()[0]!);
  await untilWords();
  await player.open(new PlaybackSource({ uri: `${site}/tracks` }));
  await untilWords();
  assert.ok(!isTrapped);
});

test("pictures come in the size that is asked for, and no faster than they are taken", async (t) => {
  const { player, until } = openPlayer(t);
  const shown = until(({ videoSize }) => videoSize !== null);
  await player.open(new PlaybackSource({ uri: `${site}/film` }));
  await shown;
  const socket = new WebSocket(`${site.replace("http", "ws")}/${player.videoOutput.pictures.value}`);
  socket.binaryType = "arraybuffer";
  t.after(() => socket.close());
  const pictures: DataView[] = [];
  // Replaced at each picture, so a waiter wakes once per arrival and then counts again.
  let news = Promise.withResolvers<void>();
  // Several pictures may come at once.
  socket.addEventListener("message", ({ data }) => {
    pictures.push(new DataView(data));
    news.resolve();
    news = Promise.withResolvers();
  });
  const untilHeard = async (count: number) => {
    while (pictures.length < count) await news.promise;
  };
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  // The page asks for a size by sending width and height as two 32-bit numbers.
  socket.send(new Uint32Array([64, 36]));
  // Three pictures come without any receipt from the page.
  await untilHeard(3);
  const [first] = pictures;
  assert.deepEqual([first!.getUint16(4, true), first!.getUint16(6, true)], [64, 36]);
  // Four bytes for each pixel: 64 * 36 * 4 = 9216, after the head.
  assert.equal(first!.byteLength, PICTURE_HEAD + 64 * 36 * 4);
  assert.equal(first!.getUint8(PICTURE_HEAD + 3), 255);

  const position = player.state.position;
  // Half a second at 10 pictures a second is about five pictures. Without the brake they would all
  // be in the list compared below, which must hold exactly four.
  await until((snapshot) => snapshot.position > position + 500);
  // The first four bytes of a picture are its number. Sending them back tells the player that it
  // was taken, which makes room for one more.
  socket.send(first!.buffer.slice(0, 4));
  await untilHeard(4);
  // The film went on without the page: it gets the newest picture, not the next one.
  assert.deepEqual(
    pictures.map((picture) => picture.getUint32(0, true)),
    [1, 2, 3, 4],
  );
});
