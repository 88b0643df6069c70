/*
 * Carries out what a person does in an open folder: opening, uploading, searching, sorting, and
 * changing one entry or a whole selection. `DriveFolderListState` holds the folder, the selection
 * and the order. This class asks for what is needed, calls the API or the state, and reports the
 * outcome in a toast. Changes to a selection run either item by item from here or as one
 * background job, as the state decides. Since dialogs and requests take time, the context is
 * checked after waiting, before more is shown.
 */
import { driveLocalizationsOf, type NimbrelDriveLocalizations } from "../base/localizations.ts";
import { glyphs } from "../kit/glyphs.ts";
import { type NMenuEntry, showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { promptForText } from "../kit/overlays/prompts.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { driveErrorMessage, nameProblem } from "./drive-error-texts.ts";
import { DriveFavoritesPage } from "./drive-favorites-page.tsx";
import type { DriveFile, DriveSortKey } from "./drive-file.ts";
import { buildDriveFileActionSheet, movedToTrash, moveToPrivateSpace, renameFile } from "./drive-file-actions.tsx";
import type { DriveFolderListState } from "./drive-folder-list-state.ts";
import { pickMoveTarget } from "./drive-move-picker.tsx";
import type { DriveParts } from "./drive-parts.ts";
import { orToast, pushDriveScreen } from "./drive-screen.tsx";
import { DriveSearchPage } from "./drive-search-page.tsx";
import { DriveSharesPage } from "./drive-shares-page.tsx";
import { DriveTrashPage } from "./drive-trash-page.tsx";
import { openDriveFile } from "./open-drive-file.tsx";
import { saveByShareCode } from "./share-sheets.tsx";
import { pickFiles } from "./uploads/pick-files.tsx";
import { DriveVaultPasswordPage } from "./vault/vault-password-page.tsx";

/** Everything that is done in a folder, with what the person is asked and told of it. */
export class FolderActions {
  readonly #context: UiContext;
  readonly #drive: DriveParts;
  readonly #state: DriveFolderListState;
  /** Null outside of the private space. */
  readonly #vaultRootId: string | null;

  constructor(context: UiContext, drive: DriveParts, state: DriveFolderListState, vaultRootId: string | null) {
    this.#context = context;
    this.#drive = drive;
    this.#state = state;
    this.#vaultRootId = vaultRootId;
  }

  get #texts(): NimbrelDriveLocalizations {
    return driveLocalizationsOf(this.#context);
  }

  /**
   * The root's id doubles as the mark of the private space; sheets, menus, uploads and opened
   * pages take their private variant from it.
   */
  get #isPrivate(): boolean {
    return this.#vaultRootId !== null;
  }

  /**
   * A folder is opened within the same list state, while a file goes to its viewer, with errors
   * shown as a toast.
   */
  open(file: DriveFile): unknown {
    if (file.isFolder) return this.#state.openFolder(file);
    return orToast(this.#context, () => openDriveFile(this.#context, this.#drive, file));
  }

  upload(): Promise<unknown> {
    const { shell, queue } = this.#drive;
    // Taken before the picker opens, so the files go to the folder where the upload was started,
    // even if another one is open by the time they are picked.
    const folderId = this.#state.currentFolderId;
    return orToast(this.#context, async () =>
      queue.addUploads(await pickFiles(this.#context, shell), folderId, this.#isPrivate),
    );
  }

  search(): Promise<void> {
    return this.#goWhere(pushDriveScreen<DriveFile>(this.#context, "search", <DriveSearchPage drive={this.#drive} />));
  }

  /** What can be done with one entry. */
  showSheet(file: DriveFile): Promise<void> {
    const { api } = this.#drive;
    // The list is read again only if the operation succeeded.
    const thenRefresh = async (operation: () => Promise<unknown>) => {
      if (await orToast(this.#context, operation)) await this.#state.refresh();
    };
    return buildDriveFileActionSheet(
      this.#context,
      this.#drive,
      file,
      {
        // The prompt shows its own errors, so this doesn't need `thenRefresh`.
        rename: () => renameFile(this.#context, api, file, () => this.#state.refresh()),
        star: () => thenRefresh(() => api.setStarred(file.id, !file.starred)),
        // One entry takes the same way as a selection, as a list with a single id.
        move: () => this.#move([file.id]),
        remove: () => this.#remove([file.id]),
        moveToPrivateSpace: this.#isPrivate
          ? null
          : () => moveToPrivateSpace(this.#context, this.#drive, file, () => this.#state.refresh()),
        // Picking "Select" for one entry is how the sheet starts or changes a selection.
        select: () => this.#state.toggle(file),
      },
      { isPrivate: this.#isPrivate },
    );
  }

  /**
   * Moves the selection in the way that the state asks for. Both ways let the person choose the
   * target first.
   */
  moveSelected(): Promise<void> {
    return this.#state.useBackgroundJob ? this.#moveInBackground() : this.#move(this.#selectedIds);
  }

  removeSelected(): Promise<void> {
    // A background job without a target puts the entries in the trash; null doesn't stand for the
    // top level here.
    return this.#state.useBackgroundJob ? this.#runBackgroundJob(null) : this.#remove(this.#selectedIds);
  }

  showViewMenu(): Promise<void> {
    const texts = this.#texts;
    const state = this.#state;
    // One entry per sort key, with the current one marked as active.
    const sortEntry = (sort: DriveSortKey, icon: number, label: string): NMenuEntry => ({
      icon,
      label,
      active: state.sort === sort,
      onTap: () => state.sortBy(sort),
    });
    // Entries that don't fit the space leave false here and are filtered out below: the password
    // belongs to the private space, share codes, shares and favorites to the ordinary one.
    const entries: (NMenuEntry | false)[] = [
      { icon: glyphs.folderPlus, label: texts.pick("新建文件夹", "New folder"), onTap: () => this.#createFolder() },
      sortEntry("time", glyphs.clock, texts.pick("按时间", "By time")),
      sortEntry("name", glyphs.type, texts.pick("按名称", "By name")),
      sortEntry("size", glyphs.weight, texts.pick("按大小", "By size")),
      {
        icon: glyphs.arrowUpDown,
        label: texts.pick("反向排序", "Reverse order"),
        onTap: () => state.reverseOrder(),
      },
      {
        icon: state.isGrid ? glyphs.list : glyphs.layoutGrid,
        label: state.isGrid ? texts.pick("列表视图", "List view") : texts.pick("网格视图", "Grid view"),
        onTap: () => state.toggleGrid(),
      },
      this.#isPrivate && {
        icon: glyphs.key,
        label: texts.pick("改密码", "Change password"),
        onTap: () => this.#open("vault/password", <DriveVaultPasswordPage api={this.#drive.api} />),
      },
      !this.#isPrivate && {
        icon: glyphs.inbox,
        label: texts.pick("用分享码保存", "Save by share code"),
        // The folder is read when the entry is tapped, not when the menu is built.
        onTap: () => saveByShareCode(this.#context, this.#drive, state.currentFolderId),
      },
      !this.#isPrivate && {
        icon: glyphs.link,
        label: texts.pick("我分享的", "My shares"),
        onTap: () => this.#open("shares", <DriveSharesPage api={this.#drive.api} />),
      },
      !this.#isPrivate && {
        icon: glyphs.star,
        label: texts.pick("收藏", "Favorites"),
        // Favorites can answer with a folder, so the result goes through `#goWhere`, as with the
        // search.
        onTap: () => this.#goWhere(this.#open<DriveFile>("favorites", <DriveFavoritesPage drive={this.#drive} />)),
      },
      {
        icon: glyphs.trash2,
        label: texts.pick("回收站", "Trash"),
        onTap: async () => {
          await this.#open("trash", <DriveTrashPage api={this.#drive.api} inVault={this.#isPrivate} />);
          // The folder is read again once the trash is closed, since entries may have been
          // restored to it.
          await state.refresh();
        },
      },
    ];
    return showActionSheet(
      this.#context,
      entries.filter((entry) => entry !== false),
    );
  }

  /**
   * Pushes a page with the privacy of this folder, so pages opened from the private space are
   * marked private too.
   */
  #open<R = void>(name: string, page: React.ReactNode): Promise<R | undefined> {
    return pushDriveScreen<R>(this.#context, name, page, { isPrivate: this.#isPrivate });
  }

  /** Some pages hand back a folder that was chosen there. */
  async #goWhere(page: Promise<DriveFile | undefined>): Promise<void> {
    // Undefined when the page was closed without a choice.
    const folder = await page;
    if (!this.#context.mounted) return;
    // Goes to the chosen folder by its path. Without one, the current folder is refreshed, because
    // entries may have been changed on the other page.
    if (folder) await orToast(this.#context, () => this.#state.openPathOf(folder));
    else await this.#state.refresh();
  }

  async #createFolder(): Promise<void> {
    const texts = this.#texts;
    // Fixed before the prompt, so that the new folder lands where it was asked for.
    const folderId = this.#state.currentFolderId;
    // A failure is thrown on to `nameProblem` and shown in the prompt, and the refresh is then
    // skipped. After success the prompt doesn't wait for it.
    const create = async (name: string) => {
      await this.#drive.api.createFolder(name, folderId);
      void this.#state.refresh();
    };
    await promptForText(
      this.#context,
      texts.pick("文件夹名称", "Folder name"),
      texts.pick("新建文件夹", "New folder"),
      { validator: (text) => (text.trim() ? nameProblem(texts, text, () => create(text)) : null) },
    );
  }

  get #selectedIds(): readonly string[] {
    // A copy in an array of its own, empty when nothing is selected.
    return [...(this.#state.selection?.ids ?? [])];
  }

  /**
   * Asks for a target and moves the entries there one by one. The entries themselves are excluded
   * as targets.
   */
  async #move(ids: readonly string[]): Promise<void> {
    const { api } = this.#drive;
    const target = await pickMoveTarget(this.#context, {
      api,
      excludedIds: new Set(ids),
      vaultRootId: this.#vaultRootId,
    });
    // Cancelling the picker leaves everything as it was, and the selection isn't touched.
    if (!target || !this.#context.mounted) return;
    const texts = this.#texts;
    await this.#applyEach(ids, (id) => api.moveFile(id, target.folderId), {
      success: texts.pick("已移动", "Moved"),
      failure: (count, reason) => texts.itemsNotMoved(count, reason),
    });
  }

  #remove(ids: readonly string[]): Promise<void> {
    const texts = this.#texts;
    // There is no question beforehand, as the trash lets entries be restored.
    return this.#applyEach(ids, (id) => this.#drive.api.trashFile(id), {
      success: movedToTrash(this.#context),
      failure: (count, reason) => texts.itemsNotDeleted(count, reason),
    });
  }

  async #applyEach(
    ids: readonly string[],
    operation: (id: string) => Promise<unknown>,
    { success, failure }: { success: string; failure: (count: number, reason: string) => string },
  ): Promise<void> {
    // The state runs the operation for the ids and counts the failures, so one toast covers them
    // all.
    const { failed, error } = await this.#state.applyEach(ids, operation);
    if (!this.#context.mounted) return;
    // With five ids of which two failed, the text names the number 2 and the reason from `error`;
    // the success text appears only when none failed.
    showToast(this.#context, failed > 0 ? failure(failed, driveErrorMessage(this.#texts, error)) : success);
  }

  async #moveInBackground(): Promise<void> {
    const { selection } = this.#state;
    // With everything selected, no folder is excluded by id. Otherwise the selected ids are, and a
    // missing selection gives an empty set.
    const excludedIds = selection?.isAll ? new Set<string>() : new Set(selection?.ids);
    const { api } = this.#drive;
    const target = await pickMoveTarget(this.#context, { api, excludedIds, vaultRootId: this.#vaultRootId });
    // The job starts only once a target was chosen and the page is still there.
    if (target && this.#context.mounted) await this.#runBackgroundJob(target);
  }

  /**
   * Hands the selection over to the server's side of the work: a target means moving, null means
   * deleting. The toast tells only that the job was accepted, not that it is finished.
   */
  async #runBackgroundJob(target: { readonly folderId: string | null } | null): Promise<void> {
    if (!(await orToast(this.#context, () => this.#state.runBackgroundJob(target))) || !this.#context.mounted) return;
    const text = this.#texts.pick(
      "已交给后台处理，进度在「传输」里看",
      "Handed to the background; see progress in Transfers",
    );
    showToast(this.#context, text);
  }
}
