/** Cancels loads of addresses that match the pattern, and tells these; "" for one that Chromium has refused itself. */
export function cancelAppLinks(tell: (url: string) => void, pattern: string) {
  const forOtherApp = new RegExp(pattern, "i");
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener("navigate", (event) => {
    const { url } = (event as Event & { destination: { url: string } }).destination;
    if (!forOtherApp.test(url)) return;
    event.preventDefault();
    tell(url);
  });
  // The page could have it ask whether the site is to become an app.
  addEventListener("beforeinstallprompt", (event) => event.stopImmediatePropagation(), true);
  // A server or another page has sent it to an app, and Chromium has refused that.
  if (location.protocol === "chrome-error:") tell("");
  return {
    follow(url: string) {
      location.href = url;
    },
  };
}
