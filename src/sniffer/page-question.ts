import type { BrowserTab } from "../tabs/browser-tab.ts";
import { type Clock, within } from "../toolkit/clock.ts";

/** A player in a page. */
export interface ShownMedium {
  /** The address that the player was given: "blob:" when a script puts its film together. */
  readonly url: string;
  /** Infinity for what has no end, null while it isn't known. */
  readonly seconds: number | null;
  readonly isPlaying: boolean;
  /** The size of the film itself; 0 for sounds. */
  readonly width: number;
  readonly height: number;
  /** What part of the visible page its picture takes, from 0 to 1. */
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  /** The heading beside it, "" without one. */
  readonly heading: string;
}

export interface PageAnswer {
  /** What the page itself calls its film; "" when it doesn't. */
  readonly title: string;
  readonly players: readonly ShownMedium[];
}

/** Nobody waits longer for a page: the panel then shows what the requests tell. */
const PATIENCE_MS = 150;

/** Asks a page what its players show: no request tells that. Frames of other sites can't be asked. */
export async function askForPlayers(tab: BrowserTab, clock: Clock): Promise<PageAnswer | null> {
  const asked = tab.api.evaluateJavascript(question).then(readAnswer, () => null);
  return within(clock, PATIENCE_MS, asked, () => null);
}

/**
 * Runs in the page, among its scripts: those may have replaced any function, and want to fill the app's memory. So the
 * answer is one text, of numbers and of texts whose length no function of the page has told.
 */
const question = String.raw`(() => {
  let answer = "";
  let looks = 0;
  const short = (text) => (typeof text === "string" && text.length <= 4096 ? text : "");
  const look = (root, left, top) => {
    const { offsetLeft, offsetTop, width: seenWidth, height: seenHeight } = visualViewport;
    const found = root.querySelectorAll("video, audio, iframe");
    for (let at = 0; at < found.length && looks < 60; at++) {
      looks++;
      const player = found[at];
      const { x, y, width, height } = player.getBoundingClientRect();
      const hasBegun = player.currentTime > 0;
      const hasPicture = player.readyState > 1 && (hasBegun || player.duration < Infinity) ? 1 : 0;
      if (player.localName === "iframe") {
        if (player.contentDocument) look(player.contentDocument, left + x, top + y);
        continue;
      }
      const heading = player.closest("figure, article, li, section")?.querySelector("figcaption, h1, h2, h3, h4");
      const isPlaying = !player.paused && !player.ended && hasBegun;
      answer += (isPlaying ? 1 : 0) + " " + +player.duration + " ";
      answer += +player.videoWidth + " " + +player.videoHeight + " ";
      answer += (left + x - offsetLeft) / seenWidth + " " + (top + y - offsetTop) / seenHeight + " ";
      answer += (hasPicture * width) / seenWidth + " " + height / seenHeight + " ";
      answer += short(player.currentSrc) + "\n" + short(heading?.textContent) + "\0";
    }
  };
  try {
    const named = document.querySelector("meta[property='og:title']")?.content;
    const isCurrent = named && document.title.includes(named);
    answer += short(navigator.mediaSession?.metadata?.title || (isCurrent ? named : "")) + "\0";
    look(document, 0, 0);
  } catch {}
  return answer;
})()`;

function readAnswer(json: string): PageAnswer | null {
  const answer: unknown = JSON.parse(json);
  if (typeof answer !== "string") return null;
  const [title = "", ...players] = answer.split("\0");
  return { title, players: players.flatMap((text) => readPlayer(text) ?? []) };
}

function readPlayer(text: string): ShownMedium | null {
  const [, numbers = "", url = "", heading = ""] = /^((?:\S+ ){8})(\S*)\n(.*)$/s.exec(text) ?? [];
  if (numbers === "") return null;
  const [isPlaying, seconds, width, height, ...box] = numbers.split(" ").map(Number);
  const [x, y, boxWidth, boxHeight] = box as [number, number, number, number];
  return {
    url,
    seconds: seconds! > 0 ? seconds! : null,
    isPlaying: isPlaying === 1,
    width: width! || 0,
    height: height! || 0,
    box: { x, y, width: boxWidth, height: boxHeight },
    heading,
  };
}
