import { hasErrorCode } from "../backend/api-exception.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import { type DriveQuota, type DriveVaultStatus, isDriveAuthError } from "./drive-api.ts";
import type { DriveFile, DriveSortKey, DriveSortOrder } from "./drive-file.ts";
import { DriveFolderListing } from "./drive-folder-listing.ts";
import type { DriveParts } from "./drive-parts.ts";
import { DriveSelection } from "./drive-selection.ts";

/** More than these are moved or deleted by the server on its own. */
const MOST_SINGLE_REQUESTS = 500;

/** What came of doing something with each of several entries. */
export interface EachOutcome {
  readonly failed: number;
  /** The error of the last entry that failed. */
  readonly error: unknown;
}

/** Where somebody is in the drive, how they see it and what they have selected. */
export class DriveFolderListState extends ChangeNotifier {
  readonly #drive: Pick<DriveParts, "api" | "queue">;
  readonly #rootId: string | null;
  #path: readonly DriveFile[] = [];
  /** Grows whenever the person goes to another folder. */
  #moves = 0;
  #sort: DriveSortKey = "time";
  #order: DriveSortOrder = "desc";
  #isGrid = false;
  #listing: DriveFolderListing;
  #stopListening: () => void = () => {};
  #selection: DriveSelection | null = null;
  #isWorking = false;
  #needsSignIn = false;
  #newFiles = 0;
  #quota: DriveQuota | null = null;
  #vaultStatus: DriveVaultStatus | null = null;
  #refreshing: Promise<void> | null = null;
  #refreshAgain = false;
  #completed: number;
  #finished: number;

  /** `rootId` is that of the private space; null for the drive itself. It begins at the top level, or in `folder`. */
  constructor(drive: Pick<DriveParts, "api" | "queue">, rootId: string | null, folder: DriveFile | null = null) {
    super();
    this.#drive = drive;
    this.#rootId = rootId;
    if (folder) this.#path = [folder];
    this.#listing = this.#openListing();
    this.#completed = drive.queue.completed.count;
    this.#finished = drive.queue.finishedCount;
    this.onDispose(drive.queue.subscribe(() => this.#onTransfers()));
    this.onDispose(() => this.#closeListing());
    void this.#reloadStatus();
  }

  /** The folders from the top level down to this one. */
  get path(): readonly DriveFile[] {
    return this.#path;
  }

  /** Null at the drive's top level. */
  get currentFolderId(): string | null {
    return this.#path.at(-1)?.id ?? this.#rootId;
  }

  get listing(): DriveFolderListing {
    return this.#listing;
  }

  get sort(): DriveSortKey {
    return this.#sort;
  }

  get isGrid(): boolean {
    return this.#isGrid;
  }

  /** Null while nothing is being selected. */
  get selection(): DriveSelection | null {
    return this.#selection;
  }

  get selectedCount(): number {
    return this.#selection?.count(this.#listing.knownExtent) ?? 0;
  }

  /** Whether the selected entries are still being moved or deleted. */
  get isWorking(): boolean {
    return this.#isWorking;
  }

  get needsSignIn(): boolean {
    return this.#needsSignIn;
  }

  /** How many files have arrived while the person was further down the list. */
  get newFiles(): number {
    return this.#newFiles;
  }

  /** Null until it is known. */
  get quota(): DriveQuota | null {
    return this.#quota;
  }

  get vaultStatus(): DriveVaultStatus | null {
    return this.#vaultStatus;
  }

  // Where and how

  openFolder(folder: DriveFile): void {
    this.#moves++;
    this.#path = [...this.#path, folder];
    this.#rebuildListing();
  }

  /** Goes back up to the first `depth` folders of the path. */
  truncatePath(depth: number): void {
    this.#moves++;
    this.#path = this.#path.slice(0, depth);
    this.#rebuildListing();
  }

  /** Goes to a folder that may be anywhere in the drive. */
  async openPathOf(folder: DriveFile): Promise<void> {
    const move = ++this.#moves;
    const path = await this.#drive.api.folderPath(folder.id);
    // The person may have gone to another folder since.
    if (this.disposed || move !== this.#moves) return;
    const isHere = path.at(-1)?.id === this.currentFolderId;
    this.#path = path;
    if (isHere) this.notify();
    else this.#rebuildListing();
  }

  sortBy(sort: DriveSortKey): void {
    this.#sort = sort;
    this.#order = sort === "name" ? "asc" : "desc";
    this.#rebuildListing();
  }

  reverseOrder(): void {
    this.#order = this.#order === "asc" ? "desc" : "asc";
    this.#rebuildListing();
  }

  toggleGrid(): void {
    this.#isGrid = !this.#isGrid;
    this.notify();
  }

  onSignedIn(): void {
    this.#needsSignIn = false;
    this.#rebuildListing();
    void this.#reloadStatus();
  }

  /** Reads everything anew. Calls while it does lead to one more run. */
  refresh(): Promise<void> {
    this.#refreshAgain = true;
    this.#refreshing ??= this.#refreshWhileNeeded().finally(() => {
      this.#refreshing = null;
    });
    return this.#refreshing;
  }

  showNewFiles(): void {
    this.#listing.files.jumpTo(0);
    void this.refresh();
  }

  // Selecting

  toggle({ id }: DriveFile): void {
    const selection = (this.#selection ?? DriveSelection.none).toggled(id);
    this.#selection = selection.count(this.#listing.knownExtent) > 0 ? selection : null;
    this.notify();
  }

  selectAll(): void {
    this.#selection = DriveSelection.everything;
    this.notify();
  }

  clearSelection(): void {
    this.#selection = null;
    this.notify();
  }

  /** Whether the server should do what is chosen for the selected entries while the app goes on. */
  get useBackgroundJob(): boolean {
    return this.#selection?.isAll === true || this.selectedCount > MOST_SINGLE_REQUESTS;
  }

  /** Does something with each of these entries. Those that it fails for are selected afterwards, for another try. */
  async applyEach(ids: readonly string[], operation: (id: string) => Promise<unknown>): Promise<EachOutcome> {
    const listing = this.#listing;
    const failed = new Set<string>();
    let lastError: unknown = null;
    this.#isWorking = true;
    this.notify();
    for (const id of ids) {
      // Another account may be signed in by now. Whoever has only left the page still wants it done.
      if (this.#drive.queue.disposed) break;
      try {
        await operation(id);
      } catch (error) {
        lastError = error;
        failed.add(id);
      }
    }
    this.#isWorking = false;
    if (listing === this.#listing) this.#selection = failed.size > 0 ? new DriveSelection(false, failed) : null;
    this.notify();
    await this.refresh();
    return { failed: failed.size, error: lastError };
  }

  /** Hands the selected entries to the server: it moves them to the target, or into the trash without one. */
  async runBackgroundJob(target: { readonly folderId: string | null } | null): Promise<void> {
    const { api, queue } = this.#drive;
    const listing = this.#listing;
    const { isAll, ids } = this.#selection ?? DriveSelection.none;
    const job = await api.startJob({
      isMove: target !== null,
      parentId: this.currentFolderId,
      targetId: target?.folderId ?? null,
      ...(isAll ? { exclude: [...ids] } : { ids: [...ids] }),
    });
    queue.addJob(job);
    if (!this.disposed && listing === this.#listing) this.clearSelection();
  }

  #openListing(): DriveFolderListing {
    const { api } = this.#drive;
    const folder = { parent: this.currentFolderId, sort: this.#sort, order: this.#order };
    const listing = new DriveFolderListing(api, folder, (error) => {
      // Another device has deleted the folder: its old entries would stay for ever.
      if (hasErrorCode(error, "not_found") && listing.files.hasData) this.#rebuildListing();
      // The server has ended the private space's session, so the space is locked here, too.
      if (hasErrorCode(error, "vault_locked")) void api.lockVault();
      if (!isDriveAuthError(error)) return;
      this.#needsSignIn = true;
      this.notify();
    });
    this.#stopListening = listing.subscribe(() => this.notify());
    return listing;
  }

  #closeListing(): void {
    this.#stopListening();
    this.#listing.dispose();
  }

  #rebuildListing(): void {
    this.#newFiles = 0;
    this.#selection = null;
    this.#closeListing();
    this.#listing = this.#openListing();
    this.notify();
  }

  async #refreshWhileNeeded(): Promise<void> {
    while (this.#refreshAgain && !this.disposed) {
      this.#refreshAgain = false;
      this.#newFiles = 0;
      await this.#listing.reload();
      await this.#reloadStatus();
    }
  }

  /** What can't be learned stays as it was. */
  async #reloadStatus(): Promise<void> {
    const { api } = this.#drive;
    const [quota, vaultStatus] = await Promise.all([
      api.fetchQuota().catch(() => null),
      this.#rootId === null ? null : api.fetchVaultStatus().catch(() => null),
    ]);
    if (this.disposed) return;
    this.#quota = quota ?? this.#quota;
    this.#vaultStatus = vaultStatus ?? this.#vaultStatus;
    this.notify();
  }

  #onTransfers(): void {
    const { completed, finishedCount } = this.#drive.queue;
    if (completed.count !== this.#completed) {
      this.#completed = completed.count;
      const { resultFolderId, targetFolderId } = completed.last!;
      // A file that has arrived elsewhere tells that its folder has gone.
      const isMeant = [resultFolderId, targetFolderId].includes(this.currentFolderId);
      if (!isMeant) void this.#reloadStatus();
      else if (this.#listing.files.firstVisible.value === 0) void this.refresh();
      else {
        this.#newFiles++;
        this.#listing.forgetStats();
        void this.#reloadStatus();
        this.notify();
      }
    }
    if (finishedCount !== this.#finished) {
      this.#finished = finishedCount;
      void this.refresh();
    }
  }
}
