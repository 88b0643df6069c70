/**
 * Cancels loads of addresses that match the pattern, and tells these addresses; "" for one that Chromium itself has
 * refused.
 */
export function cancelAppLinks(tell: (url: string) => void, pattern: string) {
  const forOtherApp = new RegExp(pattern, "i");
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener("navigate", (event) => {
    const { url } = (event as Event & { destination: { url: string } }).destination;
    if (!forOtherApp.test(url)) return;
    event.preventDefault();
    tell(url);
  });
  // The page could have Chromium ask whether the site is to become an app.
  addEventListener("beforeinstallprompt", (event) => event.stopImmediatePropagation(), true);
  // A server or another page has sent this one to an app, and Chromium has refused that.
  if (location.protocol === "chrome-error:") tell("");
  return {
    follow(url: string) {
      location.href = url;
    },
  };
}
