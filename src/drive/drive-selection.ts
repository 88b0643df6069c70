/** The selected entries of a folder: those with the ids, or all but those. */
export class DriveSelection {
  static readonly none = new DriveSelection(false, new Set());
  static readonly everything = new DriveSelection(true, new Set());

  readonly isAll: boolean;
  /** With `isAll` those that were taken out again. */
  readonly ids: ReadonlySet<string>;

  constructor(isAll: boolean, ids: ReadonlySet<string>) {
    this.isAll = isAll;
    this.ids = ids;
  }

  has(id: string): boolean {
    return this.isAll !== this.ids.has(id);
  }

  /** `total` is the number of entries in the folder. */
  count(total: number): number {
    return this.isAll ? Math.max(total - this.ids.size, 0) : this.ids.size;
  }

  toggled(id: string): DriveSelection {
    const ids = new Set(this.ids);
    if (!ids.delete(id)) ids.add(id);
    return new DriveSelection(this.isAll, ids);
  }
}
