/*
 * Shows the paged list view with its two ways of getting rows: page by page through a controller,
 * and by offset through a file list that knows its total. The loaders make up their own data, with
 * a short delay and planned failures, so loading, errors and later success can be seen without a
 * server. In the long list one file list serves both the scroller and the list view: the scroller
 * takes its position from it and hands jumps back to it.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../../toolkit/use-value.ts";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { DriveFileList } from "../content/lists/drive-file-list.ts";
import { NFastScroller } from "../content/lists/fast-scroller.tsx";
import { PagedListController } from "../content/lists/paged-list-controller.ts";
import { NPagedListView } from "../content/lists/paged-list-view.tsx";
import { NIconTile } from "../content/rows/icon-tile.tsx";
import { NListTile } from "../content/rows/list-tile.tsx";
import { glyphs } from "../glyphs.ts";
import { showToast } from "../overlays/toasts.tsx";
import { NPageScaffold } from "../shells/page-scaffold.tsx";

/**
 * startGallery takes a map of this shape: the key is the name in its contents list and also the
 * value of "demo" in the page's address.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = {
  "Paged list": () => <Paged />,
  "Long list": () => <Long count={100_000} />,
  "Endless list": () => <Long count={10_000_000} />,
};

const look = {
  emptyIcon: glyphs.inbox,
  emptyText: "No files here yet",
  // The cast holds for both loaders below, as what they throw themselves is an Error.
  errorText: (error: unknown) => (error as Error).message,
  retryLabel: "Retry",
};

/** The second page of the list fails at first, and so does every second refresh. */
function Paged() {
  const controller = useOwned(() => {
    // Calls are counted by page, so a retry of page 2 doesn't shift the turn of page 1.
    const calls = new Map<number, number>();
    return new PagedListController<string>(async (page) => {
      await new Promise((resolve) => setTimeout(resolve, 300));
      const call = (calls.get(page) ?? 0) + 1;
      // The count is stored before the throw. Otherwise a failed call would leave no trace, and
      // page 2 would fail at every retry.
      calls.set(page, call);
      // Page 2 fails on its odd calls (1, 3, 5) and page 1 on its even ones, so page 1 loads first
      // and fails when it is read again. Pages 3 and 4 don't fail.
      if (call % 2 === (page === 2 ? 1 : 0) && page < 3) throw new Error("The server can't be reached");
      // Page numbers start at 1: page 2 gives Item 21 to Item 40. Page 4 is the last, which makes
      // 80 items.
      return { items: Array.from({ length: 20 }, (_, i) => `Item ${(page - 1) * 20 + i + 1}`), hasMore: page < 4 };
    });
  });
  return (
    <NPageScaffold title="Paged list">
      <NPagedListView
        {...look}
        controller={controller}
        itemBuilder={(item) => <NListTile title={item} onTap={() => {}} />}
        padding={{ bottom: 24 }}
      />
    </NPageScaffold>
  );
}

function Long({ count }: { count: number }) {
  const context = useUiContext();
  const [grid, setGrid] = useState(false);
  const [tall, setTall] = useState(false);
  const files = useOwned(() => folderOf(count));
  // The count and the first visible row are read from the list during render, so this component
  // has to render again when the list changes, or the scroller would show an old place.
  useNotifier(files);
  return (
    <NPageScaffold
      title="Long list"
      actions={
        <>
          <NToolbarButton icon={glyphs.key} label="Taller header" onPressed={() => setTall(!tall)} />
          <NToolbarButton icon={glyphs.grid} label="Grid" onPressed={() => setGrid(!grid)} />
        </>
      }
    >
      <NFastScroller
        itemCount={files.count}
        currentIndex={files.firstVisible}
        onJump={(index) => files.jumpTo(index)}
        semanticLabel="Place in the list"
        bubbleLabel={(index) => `File ${index + 1}`}
        marks={Array.from(
          { length: 26 },
          (_, i) => [Math.floor((count * i) / 26), String.fromCharCode(65 + i)] as const,
        )}
      >
        <NPagedListView
          {...look}
          source={files}
          itemExtent={72}
          columns={grid ? 3 : 1}
          childAspectRatio={1}
          padding={{ top: 8, bottom: 24, sides: grid ? 16 : 0 }}
          failedRangeLabel={(first, last) => `Files ${first} to ${last} can't be read`}
          header={<div style={{ padding: 16, height: tall ? 200 : 20 }}>{count} files</div>}
          itemBuilder={(file) => (
            <NListTile
              title={`File ${file + 1}`}
              subtitle="Yesterday · 12.3 MB"
              leading={<NIconTile icon={glyphs.folder} />}
              onTap={() => showToast(context, `File ${file + 1}`)}
            />
          )}
        />
      </NFastScroller>
    </NPageScaffold>
  );
}

/** Its page 30 can be read only at the second time. */
function folderOf(count: number): DriveFileList<number> {
  // Belongs to one folder, so a newly made folder fails once again.
  let failed = false;
  return new DriveFileList<number>(async ({ offset, limit }) => {
    await new Promise((resolve) => setTimeout(resolve, 100));
    // Matches just a read that starts exactly at 6000. The failure therefore depends on the list
    // asking in steps that land on that offset, such as 200 rows at a time.
    if (offset === 6000 && !failed) {
      failed = true;
      throw new Error("The server can't be reached");
    }
    // The last read is cut at the count: with 100,000 files, offset 99,900 and limit 200 give 100
    // items, no cursor and no more to come. An offset past the count gives an empty array, since
    // Array.from takes a negative length as zero.
    const end = Math.min(offset + limit, count);
    const items = Array.from({ length: end - offset }, (_, i) => offset + i);
    return { items, hasMore: end < count, nextCursor: end < count ? String(end) : null, total: count };
  });
}
