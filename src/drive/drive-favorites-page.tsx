/*
 * Lists the starred entries of the drive, fetched by cursor, with a star at the end of each row
 * that takes the entry out again. Opening goes through the same function as in the category list.
 * `FolderActions` shows this page from its menu and waits for the result: a folder leads to that
 * folder, and closing without one makes it refresh the list beneath, where stars may have changed.
 */
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { useTheme } from "../kit/use-theme.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import type { DriveFile } from "./drive-file.ts";
import { DriveFileRow } from "./drive-file-row.tsx";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, orToast, useListTexts } from "./drive-screen.tsx";
import { openDriveEntry } from "./open-drive-file.tsx";

/** What was given a star. A folder that is chosen here is the page's result. */
export function DriveFavoritesPage({ drive }: { drive: DriveParts }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const { activeColor } = useTheme().tokens;
  const files = useOwned(() => cursorPagedController((cursor) => drive.api.fetchStarred(cursor)));
  // Needs just the `id`, as the entry can only be starred here and the new value is a fixed false.
  const unstar = async ({ id }: DriveFile) => {
    // The list is read anew only after the change went through; after a failure the row stays.
    if (await orToast(context, () => drive.api.setStarred(id, false))) await files.refresh();
  };
  return (
    <DriveScaffold title={texts.pick("收藏", "Favorites")}>
      <NPagedListView
        controller={files}
        itemBuilder={(file) => (
          <DriveFileRow
            file={file}
            onTap={() => openDriveEntry(context, drive, file)}
            trailing={
              <NToolbarButton
                icon={glyphs.star}
                label={texts.pick("取消收藏", "Remove from favorites")}
                color={activeColor}
                onPressed={() => unstar(file)}
              />
            }
          />
        )}
        emptyIcon={glyphs.star}
        emptyText={texts.pick("还没有收藏", "No favorites yet")}
        {...useListTexts()}
      />
    </DriveScaffold>
  );
}
