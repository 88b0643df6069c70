/*
 * Shows a screen where a person walks down through folders and picks one as the destination of a
 * move. The path of opened folders is the state from which the current folder id, the breadcrumbs
 * and the list are derived. Opening a row appends to the path, a breadcrumb or going back shortens
 * it, and a button closes the page with the target as its result.
 */
import { useState } from "react";
import { closePage } from "../account/account-route.tsx";
import { driveLocalizationsOf } from "../base/localizations.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { PopScope } from "../toolkit/navigator.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import type { DriveApi } from "./drive-api.ts";
import { DriveBreadcrumbBar } from "./drive-breadcrumb-bar.tsx";
import type { DriveFile } from "./drive-file.ts";
import styles from "./drive-move-picker.module.css";
import { DriveScaffold, pushDriveScreen, useListTexts } from "./drive-screen.tsx";

/**
 * The wrapping object keeps two answers apart: `{ folderId: null }` is a real choice, while a bare
 * undefined means that nothing was chosen.
 */
export interface DriveMoveTarget {
  /** Null for the drive's top level. */
  readonly folderId: string | null;
}

interface PickerProps {
  readonly api: DriveApi;
  /** What is to be moved: it can't be its own target. */
  readonly excludedIds: ReadonlySet<string>;
  /** For what lies in the private space: its top level. */
  readonly vaultRootId: string | null;
}

/** Lets a person choose the folder that gets something; undefined when they change their mind. */
export function pickMoveTarget(context: UiContext, props: PickerProps): Promise<DriveMoveTarget | undefined> {
  const isPrivate = props.vaultRootId !== null;
  return pushDriveScreen<DriveMoveTarget>(context, "move", <DriveMovePicker {...props} />, { isPrivate });
}

function DriveMovePicker({ api, excludedIds, vaultRootId }: PickerProps) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // From the outermost opened folder to the innermost, without the root. Changes replace the array
  // and never alter it in place, so that React sees a new value.
  const [path, setPath] = useState<readonly DriveFile[]>([]);
  // With the path [A, B] this is B's id. With an empty path it falls back to the root: the private
  // space's id, or null for the drive's top level.
  const folderId = path.at(-1)?.id ?? vaultRootId;
  const choose = (target: DriveMoveTarget) => closePage(context, target);
  const rootLabel =
    vaultRootId === null ? texts.pick("全部文件", "All files") : texts.pick("私密空间", "Private space");
  // While a folder is open the page can't be popped, and going back drops the last folder from the
  // path instead. The last crumb has no tap handler, since it is where one already stands; with
  // [A, B, C], tapping B (i = 1) keeps slice(0, 2), which is [A, B].
  return (
    <PopScope canPop={path.length === 0} onPop={(popped) => !popped && setPath(path.slice(0, -1))}>
      <DriveScaffold title={texts.pick("移动到…", "Move to…")}>
        <div className={styles.way}>
          <DriveBreadcrumbBar
            crumbs={[
              { label: rootLabel, onTap: path.length > 0 ? () => setPath([]) : null },
              ...path.map(({ name }, i) => ({
                label: name,
                onTap: i < path.length - 1 ? () => setPath(path.slice(0, i + 1)) : null,
              })),
            ]}
          />
        </div>
        <div className={styles.folders}>
          <Folders
            key={folderId}
            api={api}
            folderId={folderId}
            excludedIds={excludedIds}
            onOpen={(folder) => setPath([...path, folder])}
          />
        </div>
        <div className={styles.buttons}>
          <NActionButton label={texts.pick("移到这里", "Move here")} filled onPressed={() => choose({ folderId })} />
          {vaultRootId !== null && (
            <NActionButton
              label={texts.pick("移出私密空间", "Move out of private space")}
              onPressed={() => choose({ folderId: null })}
            />
          )}
        </div>
      </DriveScaffold>
    </PopScope>
  );
}

/**
 * The caller keys this by folder id, so another folder mounts a new instance with its own
 * controller, and the loader below never has to cope with a changed `folderId`.
 */
function Folders(props: {
  api: DriveApi;
  folderId: string | null;
  excludedIds: ReadonlySet<string>;
  onOpen: (folder: DriveFile) => void;
}) {
  const { api, folderId, excludedIds, onOpen } = props;
  const texts = driveLocalizationsOf(useUiContext());
  const folders = useOwned(() =>
    cursorPagedController(async (cursor) => {
      const query = { parent: folderId, sort: "name", order: "asc", limit: 50, foldersOnly: true, cursor } as const;
      // Excluded folders are taken out after the page has arrived, so a page of 50 with 2 of them
      // yields 48 rows; the cursor is passed on untouched. What isn't listed can't be opened
      // either, which keeps people from reaching a folder inside the one being moved.
      const { items, nextCursor } = await api.listFiles(query);
      return { items: items.filter(({ id }) => !excludedIds.has(id)), nextCursor };
    }),
  );
  return (
    <NPagedListView
      controller={folders}
      itemBuilder={(folder) => (
        <NInfoRow icon={glyphs.folder} hue="blue" title={folder.name} chevron onTap={() => onOpen(folder)} />
      )}
      emptyIcon={glyphs.folder}
      emptyText={texts.pick("这里没有子文件夹", "No subfolders here")}
      {...useListTexts()}
    />
  );
}
