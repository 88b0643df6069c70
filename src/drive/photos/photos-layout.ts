/** The lengths that a grid of photos is built from, in pixels. */
export interface PhotoGridMeasures {
  readonly width: number;
  /** Between two photos. */
  readonly gap: number;
  /** How high the heading of a section is. */
  readonly headerExtent: number;
}

/** A photo gets no narrower than this, unless the grid is too narrow for three. */
const TILE_WIDTH = 110;
const FEWEST_COLUMNS = 3;

/**
 * Where everything stands in a grid of photos with headed sections. It counts as a list of rows: the heading of a
 * section is one, and each line of photos.
 */
export class PhotoGridLayout {
  readonly columns: number;
  readonly gap: number;
  /** The side of a photo. */
  readonly tile: number;
  readonly rowExtent: number;
  readonly headerExtent: number;
  /** The row of each section's heading, and how far down that stands. */
  readonly firstRow: readonly number[];
  readonly offset: readonly number[];
  readonly totalRows: number;
  readonly height: number;
  /** Names the sections, so that one is found again when others have come. */
  readonly names: readonly string[];

  /** `counts` are the photos of each section. */
  constructor(
    { width, gap, headerExtent }: PhotoGridMeasures,
    counts: readonly number[],
    names: readonly string[] = counts.map((_, section) => String(section)),
  ) {
    this.names = names;
    this.columns = Math.max(FEWEST_COLUMNS, Math.floor(width / TILE_WIDTH));
    this.gap = gap;
    this.tile = (width - gap * (this.columns - 1)) / this.columns;
    this.rowExtent = this.tile + gap;
    this.headerExtent = headerExtent;
    const [firstRow, offset]: [number[], number[]] = [[], []];
    let [rows, height] = [0, 0];
    for (const count of counts) {
      firstRow.push(rows);
      offset.push(height);
      const lines = Math.ceil(Math.max(count, 0) / this.columns);
      rows += lines + 1;
      height += headerExtent + lines * this.rowExtent;
    }
    this.firstRow = firstRow;
    this.offset = offset;
    this.totalRows = rows;
    this.height = height;
  }

  sectionOfRow(row: number): number {
    return lastNotAbove(this.firstRow, row);
  }

  sectionAtOffset(offset: number): number {
    return lastNotAbove(this.offset, offset);
  }

  rowAtOffset(offset: number): number {
    const section = this.sectionAtOffset(offset);
    const below = offset - this.offset[section]! - this.headerExtent;
    return this.firstRow[section]! + (below < 0 ? 0 : Math.floor(below / this.rowExtent) + 1);
  }

  offsetOfRow(row: number): number {
    const section = this.sectionOfRow(row);
    const line = row - this.firstRow[section]! - 1;
    return this.offset[section]! + (line < 0 ? 0 : this.headerExtent + line * this.rowExtent);
  }

  /** The row that shows a photo of a section. */
  rowOf(section: number, index: number): number {
    return this.firstRow[section]! + 1 + Math.floor(index / this.columns);
  }

  /** The first photo of a row; that of a heading is below 0. */
  firstIndexOf(row: number): number {
    return (row - this.firstRow[this.sectionOfRow(row)]! - 1) * this.columns;
  }
}

/** The place of the last value that isn't above `key`, in values that grow. */
function lastNotAbove(values: readonly number[], key: number): number {
  let [low, high] = [0, values.length - 1];
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (key < values[middle]!) high = middle - 1;
    else low = middle;
  }
  return low;
}
