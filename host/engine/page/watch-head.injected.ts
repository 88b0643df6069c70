/**
 * Tells which icons the page names, also whenever its title has changed; `load` has the page load one of them. Slows down
 * pages whose titles and addresses would keep Chromium from everything else.
 */
export function watchHead(tell: (text: string) => void) {
  const selector = "link[rel~=icon i][href], link[rel~=apple-touch-icon i][href]";
  /** How often changes are told at most. The first one is told at once. */
  const REPORT_MS = 300;
  /** A picture that is written in its address and needs a longer one is larger than any icon that the app takes. */
  const LONGEST_ADDRESS = 700_000;
  /** No icon needs more to tell its type and its sizes. */
  const LONGEST_FACTS = 1000;
  /** Chromium takes the titles of all pages in one place, where a page that never ends with them holds up all others. */
  const TITLE_MS = 5;
  const MOST_TITLES = 1000;
  const changes = new MutationObserver((records) => {
    slowDown(records);
    if (!isDue) setTimeout(report, Math.max(reportedAt + REPORT_MS - performance.now(), 0));
    isDue = true;
  });
  let isDue = false;
  let reportedAt = Number.NEGATIVE_INFINITY;
  let last = "";
  let loading: HTMLImageElement | null = null;
  /** How many titles the page may still set at once. */
  let titles = MOST_TITLES;
  let countedAt = 0;

  function report(): void {
    isDue = false;
    reportedAt = performance.now();
    const links = [...document.querySelectorAll<HTMLLinkElement>(selector)].slice(0, 20);
    const icons = links
      .map((link) => ({ url: link.href, type: link.type, sizes: link.sizes.value }))
      .filter(({ url, type, sizes }) => url.length < LONGEST_ADDRESS && type.length + sizes.length < LONGEST_FACTS);
    const news = JSON.stringify(icons);
    if (last === document.title + news) return;
    last = document.title + news;
    tell(news);
  }

  /**
   * Holds up a page that changes its title without end, so that only this page pays for what each title costs Chromium.
   */
  function slowDown(records: readonly MutationRecord[]): void {
    const changed = records.filter(({ target, addedNodes }) =>
      [target, target.parentNode, addedNodes[0]].some((node) => node?.nodeName === "TITLE"),
    ).length;
    if (changed === 0) return;
    const now = performance.now();
    titles = Math.min(titles + (now - countedAt) / TITLE_MS, MOST_TITLES) - changed;
    countedAt = now;
    holdUp(Math.max(-titles * TITLE_MS, 0) + changed * costOfAddress());
  }

  /**
   * How long the page waits, in milliseconds, whenever Chromium shows its address anew in its own window, which nobody
   * sees. For usual addresses that is nothing. From a million characters on Chromium answers no other page for half a
   * second.
   */
  function costOfAddress(): number {
    return (location.href.length / 100_000) ** 3;
  }

  function holdUp(ms: number): void {
    const end = performance.now() + ms;
    while (performance.now() < end);
  }

  function start(): void {
    report();
    // Some pages change their head all the time, and styles are no news. The title may stand elsewhere.
    for (const part of [document.head ?? document, document.querySelector("title")])
      if (part) changes.observe(part, { childList: true, subtree: true, characterData: true, attributes: true });
  }

  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener("currententrychange", () => holdUp(costOfAddress()));
  if (window === top) {
    if (document.readyState === "loading") addEventListener("DOMContentLoaded", start, { once: true });
    else start();
  }
  return {
    load: (url: string) =>
      new Promise<boolean>((resolve) => {
        const picture = new Image();
        // The picture must stay until the engine has taken its bytes.
        loading = picture;
        picture.onload = () => resolve(loading === picture);
        picture.onerror = () => resolve(false);
        picture.src = url;
      }),
  };
}
