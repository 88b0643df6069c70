import type { Page } from "@playwright/test";

/** What the app's page knows that runs `watchPage`. */
export interface Watched {
  /** How many frames the page has asked for. */
  frames: number;
  opened: Promise<number>;
}

/** From the tap until the new page has been drawn, in ms. The app's page has run `watchPage`. */
export async function openTab(app: Page, kind: string, button: string): Promise<number> {
  // Opened again while it fades out, the tab switcher would begin anew during what is measured.
  await app.getByRole("tab", { name: "Incognito", includeHidden: true }).waitFor({ state: "detached" });
  await app.getByRole("button", { name: /^Tabs/ }).click();
  await app.getByRole("tab", { name: new RegExp(`^${kind}`) }).click();
  await app.getByRole("button", { name: button, exact: true }).last().click();
  return app.evaluate(() => (globalThis as unknown as Watched).opened);
}

/** Runs in the app's page before it starts. */
export function watchPage(): void {
  const watched = globalThis as unknown as Watched;
  const request = requestAnimationFrame.bind(globalThis);
  watched.frames = 0;
  globalThis.requestAnimationFrame = (callback) => {
    watched.frames++;
    return request(callback);
  };
  const field = () => document.querySelector("search input");
  addEventListener(
    "click",
    ({ timeStamp }) => {
      const old = field();
      watched.opened = new Promise((resolve) => {
        const look = () => {
          const current = field();
          if (!current || current === old) request(look);
          // The next frame comes when this one has been drawn.
          else request(() => resolve(performance.now() - timeStamp));
        };
        look();
      });
    },
    true,
  );
}
