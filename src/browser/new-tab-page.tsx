import { memo, useState } from "react";
import { flushSync } from "react-dom";
import { searchByImage } from "../extensions/search-by-image.tsx";
import { HomePage } from "../home/home-page.tsx";
import { useValue } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";

/** What a tab without a page shows. */
export const NewTabPage = memo(function NewTabPage({ page }: { page: BrowserPageState }) {
  const { database, settings, sections, sync, home } = page.services;
  // The page is made anew for each tab.
  const [tab] = useState(page.tabs.current);
  const accountId = useValue(sync.bookmarks.currentAccountId);
  const [setTask] = useState(() => (task: typeof page.homeTask.value) => {
    page.homeTask.value = task;
  });
  return (
    tab && (
      <HomePage
        parts={home}
        page={page}
        tab={tab}
        database={database}
        settings={settings}
        sections={sections}
        owner={accountId}
        onSearch={(query, mode, engine) => page.searchFromHome(tab, query, mode, engine)}
        onImageSearch={(query) => searchByImage(page, query)}
        // The field must be there before the press is over, or a phone leaves its keyboard closed.
        onOpenAddressBar={() => flushSync(() => page.onAddressFocusChanged(true))}
        onTask={setTask}
      />
    )
  );
});
