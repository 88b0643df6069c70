import { type ReactNode, useState } from "react";
import type { Glyph } from "../../glyphs.ts";
import type { DriveFileList } from "./drive-file-list.ts";
import type { PagedListController } from "./paged-list-controller.ts";
import { PagedRows } from "./paged-rows.tsx";
import { WindowedRows } from "./windowed-rows.tsx";

export interface ListInsets {
  readonly top?: number;
  readonly bottom?: number;
  /** Left and right. */
  readonly sides?: number;
}

export interface ListLook<T> {
  readonly itemBuilder: (item: T, index: number) => ReactNode;
  readonly emptyIcon: Glyph;
  readonly emptyText: string;
  readonly errorText: (error: unknown) => string;
  readonly retryLabel: string;
  /** From 2 on the items stand in a grid. */
  readonly columns?: number;
  /** Of a cell of the grid: its width by its height. */
  readonly childAspectRatio?: number;
  readonly padding?: ListInsets;
  /** Stands above the items and scrolls with them. */
  readonly header?: ReactNode;
}

/** A list that is read while one scrolls: page by page with a `controller`. */
interface PagedMode<T> {
  readonly controller: PagedListController<T>;
}

/** A list of any length, of which only what can be seen is there: with a `source`. */
export interface WindowedMode<T> {
  readonly source: DriveFileList<T>;
  /** How high a row is, where the items don't stand in a grid. */
  readonly itemExtent: number;
  /** Names the items, counted from 1, that couldn't be read. */
  readonly failedRangeLabel?: ((first: number, last: number) => string | null) | null;
}

export type NPagedListViewProps<T> = ListLook<T> & (PagedMode<T> | WindowedMode<T>);

/**
 * Shows a list from a server, also while it loads, when it is empty and when it fails. Pulling it down refreshes it.
 */
export function NPagedListView<T>(props: NPagedListViewProps<T>) {
  // Decided once: a screen always shows the same kind of list.
  const [windowed] = useState("source" in props);
  return windowed ? (
    <WindowedRows {...(props as ListLook<T> & WindowedMode<T>)} />
  ) : (
    <PagedRows {...(props as ListLook<T> & PagedMode<T>)} />
  );
}
