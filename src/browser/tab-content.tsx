import { TrackedPage } from "../reporting/tracked-page.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { Appearing } from "./appearing.tsx";
import type { BrowserPageState } from "./browser-page-state.ts";
import { NewTabPage } from "./new-tab-page.tsx";
import { useCurrentPage } from "./use-current-page.tsx";

/** What the app itself shows in the place of the current tab's page: the new-tab page while there is no other. */
export function TabContent({ page }: { page: BrowserPageState }) {
  const { tab, showsNewTabPage } = useCurrentPage(page);
  const isEditing = useSelected(page.editing, ({ value }) => value !== null);
  if (!tab) return null;
  return (
    <Appearing key={String(tab.id)} shown={showsNewTabPage} covered={isEditing}>
      <TrackedPage pageName="new_tab">
        <NewTabPage page={page} />
      </TrackedPage>
    </Appearing>
  );
}
