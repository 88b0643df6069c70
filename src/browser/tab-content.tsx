import { type ReactNode, useState } from "react";
import { TrackedPage } from "../base/tracked-page.tsx";
import type { BrowserPageState } from "./browser-page-state.ts";
import { NewTabPage } from "./new-tab-page.tsx";
import styles from "./tab-content.module.css";
import { useCurrentPage } from "./use-current-page.tsx";

/** What the app itself shows in the place of the current tab's page: the new-tab page while there is no other. */
export function TabContent({ page }: { page: BrowserPageState }) {
  const { tab, showsNewTabPage } = useCurrentPage(page);
  if (!tab) return null;
  return (
    <Appearing key={String(tab.id)} shown={showsNewTabPage}>
      <TrackedPage pageName="new_tab">
        <NewTabPage page={page} incognito={tab.incognito} />
      </TrackedPage>
    </Appearing>
  );
}

/** Moves its content in and out when `shown` changes; what is there from the beginning simply stands there. */
function Appearing({ shown, children }: { shown: boolean; children: ReactNode }) {
  const [wasShown, setWasShown] = useState(shown);
  const [motion, setMotion] = useState<"entering" | "leaving" | null>(null);
  if (shown !== wasShown) {
    setWasShown(shown);
    setMotion(shown ? "entering" : "leaving");
  }
  if (!shown && motion !== "leaving") return null;
  return (
    <div
      className={`${styles.content} ${motion ? styles[motion] : ""}`}
      inert={!shown}
      onAnimationEnd={(event) => event.target === event.currentTarget && setMotion(null)}
    >
      {children}
    </div>
  );
}
