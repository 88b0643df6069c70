import type { AgentNews } from "../agent-news.ts";

/** Tells again and again that a film plays, as long as it does; small ones beside a text don't count. */
export function startFilmAgent(tellHost: (news: string) => void): void {
  const tell = (news: AgentNews) => tellHost(JSON.stringify(news));
  const PART_OF_SCREEN = 1 / 5;

  // Chromium sends this event four times a second.
  document.addEventListener(
    "timeupdate",
    ({ target, isTrusted }) => {
      if (!isTrusted || !(target instanceof HTMLVideoElement) || target.paused) return;
      const { clientWidth, clientHeight } = target;
      if (clientWidth * clientHeight > screen.width * screen.height * PART_OF_SCREEN) tell({ type: "film" });
    },
    true,
  );
}
