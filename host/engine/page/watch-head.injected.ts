/**
 * Tells which icons the page names, also whenever its title has changed; `load` has the page load one of them. Pages
 * whose long addresses would keep Chromium from everything else have to wait for it, and can't give themselves the
 * longest ones.
 *
 * `moved` is the event by which sandboxed documents tell that they have a new address: see `tellAddresses`.
 */
export function watchHead(tell: (text: string) => void, moved: string) {
  const selector = "link[rel~=icon i][href], link[rel~=apple-touch-icon i][href]";
  /** How often changes are told at most. The first one is told at once. */
  const REPORT_MS = 300;
  /** A picture that is written in its address and needs a longer one is larger than any icon that the app takes. */
  const LONGEST_ADDRESS = 700_000;
  /** No icon needs more to tell its type and its sizes. */
  const LONGEST_FACTS = 1000;
  /**
   * A page's script can't lead to a longer address. Chromium copies addresses hundreds of times, and from a million
   * characters on each copy needs new memory: it then stands still for seconds, and all other tabs with it.
   */
  const LONGEST_OWN_ADDRESS = 400_000;
  /** How long the addresses may be, taken together, that are on their way to Chromium. */
  const LONGEST_SENT = 100_000;
  const changes = new MutationObserver(() => {
    // Unlike a timer, no page can clear this together with its own.
    if (!isDue) AbortSignal.timeout(Math.max(reportedAt + REPORT_MS - performance.now(), 0)).onabort = report;
    isDue = true;
  });
  let isDue = false;
  let reportedAt = Number.NEGATIVE_INFINITY;
  let last = "";
  let loading: HTMLImageElement | null = null;
  let sent = 0;
  /** How many times longer the other pages have their turn. */
  let turns = 1;
  let lastAddress = location.href;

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

  /** Chromium takes the addresses of all pages in one place. */
  function keepPace(length = location.href.length): void {
    sent += length;
    if (sent < LONGEST_SENT) return;
    sent = 0;
    const askedAt = performance.now();
    // The page stands still until Chromium has taken this, and before it all that the page has sent earlier.
    URL.revokeObjectURL(URL.createObjectURL(new Blob()));
    // Then it is the turn of the other pages, for as long as that has taken.
    const end = performance.now() + turns * (performance.now() - askedAt);
    while (performance.now() < end);
  }

  /** Files that pages save or show in frames may be written in their addresses, however long they are. */
  function isTooLong(url: string): boolean {
    return url.length > LONGEST_OWN_ADDRESS && !url.startsWith("data:");
  }

  function start(): void {
    report();
    // Some pages change their head all the time, and styles are no news. The title may stand elsewhere.
    for (const part of [document.head ?? document, document.querySelector("title")])
      if (part) changes.observe(part, { childList: true, subtree: true, characterData: true, attributes: true });
  }

  navigation.addEventListener("navigate", (event) => {
    const { destination, navigationType, userInitiated } = event;
    if (isTooLong(destination.url) && navigationType !== "traverse" && !userInitiated) event.preventDefault();
  });
  navigation.addEventListener("currententrychange", () => keepPace());
  // Sandboxed documents can't be kept from the longest addresses, only be led back.
  navigation.addEventListener(moved, () => {
    const { href } = location;
    if (!isTooLong(href)) lastAddress = href;
    else {
      history.replaceState(history.state, "", lastAddress);
      turns = 4;
    }
    keepPace(href.length);
  });
  // Each new frame may bring a long one.
  keepPace();
  const begin = () => {
    if (document.readyState === "loading") addEventListener("DOMContentLoaded", start, { once: true });
    else start();
  };
  if (window === top) {
    begin();
    // Some pages write themselves anew later.
    new MutationObserver(begin).observe(document, { childList: true });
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
