/*
 * Shows the drive's files of one category as a list that is fetched from the API piece by piece,
 * by cursor. A tap on a row opens the entry, and its "More" opens the sheet of actions. That sheet
 * gets a callback that refreshes the same controller, so a renamed, moved or deleted file doesn't
 * stay in the list as it was.
 */
import { driveLocalizationsOf } from "../base/localizations.ts";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import { driveCategoryLabel } from "./drive-category.ts";
import type { DriveCategory } from "./drive-file.ts";
import { showDriveFileActions } from "./drive-file-actions.tsx";
import { DriveFileRow } from "./drive-file-row.tsx";
import type { DriveParts } from "./drive-parts.ts";
import { DriveScaffold, useListTexts } from "./drive-screen.tsx";
import { openDriveEntry } from "./open-drive-file.tsx";

/** All files of one kind, the newest first. */
export function DriveCategoryPage({ drive, category }: { drive: DriveParts; category: DriveCategory }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // The request closes over `category`, so each piece that the controller asks for is of the same
  // kind and only the cursor differs.
  const files = useOwned(() => cursorPagedController((cursor) => drive.api.recentFiles({ category, cursor })));
  return (
    <DriveScaffold title={driveCategoryLabel(texts, category)}>
      <NPagedListView
        controller={files}
        itemBuilder={(file) => (
          <DriveFileRow
            file={file}
            onTap={() => openDriveEntry(context, drive, file)}
            onMore={() => showDriveFileActions(context, drive, file, () => files.refresh())}
          />
        )}
        emptyIcon={glyphs.folder}
        emptyText={texts.pick("这里还没有文件", "No files here yet")}
        {...useListTexts()}
      />
    </DriveScaffold>
  );
}
