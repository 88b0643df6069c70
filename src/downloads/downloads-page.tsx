/*
 * Shows the downloads as a page with search, filter tabs, a selection mode and a menu. One view
 * model, built on the manager, holds the search text, the filter and the selection; the page
 * writes to it and redraws when it notifies. The action handler shares that model, so its actions
 * see the same selection as the page. Unfinished and finished downloads go into two blocks,
 * stacked or side by side depending on the measured width. Selecting and searching are modes that
 * going back leaves first, before it leaves the page.
 */
import { type ReactNode, useMemo, useRef, useState } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { formatByteSize } from "../formats/format-size.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NSearchField } from "../kit/content/controls/search-field.tsx";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NUnderlineTabs } from "../kit/content/controls/underline-tabs.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { menuAnchor, showAnchoredMenu } from "../kit/overlays/anchored-menu.tsx";
import { NBottomBar } from "../kit/overlays/bottom-bar.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NBarSurface, type NSelectionAction, NSelectionBar } from "../kit/shells/selection-bar.tsx";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { useWidth } from "../kit/shells/use-width.tsx";
import type { EngineFeatureSupport } from "../platform/engine/engine-messages.ts";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { SettingsStore } from "../settings/settings-store.ts";
import { PopScope } from "../toolkit/navigator.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import { DownloadActionHandler } from "./download-actions.tsx";
import { DownloadList } from "./download-list.tsx";
import type { DownloadManager } from "./download-manager.ts";
import { openDownloadSettings } from "./download-settings-page.tsx";
import { join, speedTextOf } from "./download-texts.ts";
import type { DownloadsHost } from "./downloads-host.ts";
import styles from "./downloads-page.module.css";
import { type DownloadFilter, DownloadsViewModel, isUnderWay } from "./downloads-view-model.ts";
import { useFreeBytes } from "./use-free-bytes.ts";

/**
 * The page hands these on whole to the settings page, so they must keep covering what that one
 * needs.
 */
export interface DownloadsProps {
  readonly manager: DownloadManager;
  readonly settings: SettingsStore;
  readonly engineFeatures: EngineFeatureSupport;
  readonly host: DownloadsHost;
  /** Whether the downloads of incognito tabs are shown as well. */
  readonly incognito: boolean;
}

export function openDownloadsPage(context: UiContext, props: DownloadsProps): Promise<void> {
  return pushPage(context, {
    name: "downloads",
    build: () => (
      <TrackedPage pageName="downloads">
        <DownloadsPage {...props} />
      </TrackedPage>
    ),
  });
}

/** From this width on, unfinished and finished downloads stand side by side. */
const TWO_COLUMNS_FROM = 840;
/**
 * In the order of the tab labels below: the index of a tab is turned into a filter here, and the
 * filter back into an index.
 */
const filters: readonly DownloadFilter[] = ["all", "active", "done"];

function DownloadsPage(props: DownloadsProps) {
  const { manager, host, incognito } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // `useNotifier` redraws the page when the model changes, so its fields can be read plainly
  // below.
  const model = useNotifier(useOwned(() => new DownloadsViewModel(manager, { incognito })));
  // Kept between renders and made anew only when the context, the model or the host is another
  // one.
  const handler = useMemo(() => new DownloadActionHandler(context, model, host), [context, model, host]);
  // Says only whether the field is open. The text itself lives in the model, and both must be
  // reset together.
  const [isSearching, setIsSearching] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  const [isWide, setIsWide] = useState(false);
  // Measures the frame, not the window: 839 gives one column, 840 gives two. Only the yes or no is
  // stored, so widths on the same side of the limit leave the state as it is.
  useWidth(frame, (width) => setIsWide(width >= TWO_COLUMNS_FROM));
  const { isSelecting, selected, views } = model;

  // Clears the text as well, or the list would stay narrowed with no field to show why.
  const endSearch = () => {
    setIsSearching(false);
    model.searchText = "";
  };
  // Selecting goes first when both modes are on: the first step back ends the selection and brings
  // the search field back, the second ends the search.
  const leaveMode = () => (isSelecting ? model.endSelection() : endSearch());
  // The entries are built when the menu opens, from the values of the latest render.
  const showMore = () =>
    showAnchoredMenu(
      context,
      [
        {
          icon: glyphs.listChecks,
          label: texts.pick("选择", "選擇", "Select"),
          enabled: views.length > 0,
          onSelected: () => model.beginSelection(),
        },
        {
          icon: glyphs.settings,
          label: texts.pick("下载设置", "下載設定", "Download settings"),
          onSelected: () => openDownloadSettings(context, props),
        },
      ],
      menuAnchor(),
    );
  // Adds up what has been received, not the totals, so an unfinished download counts with the
  // bytes it has so far.
  const selectedSize = selected.reduce((sum, { received }) => sum + received, 0);
  // With nothing selected the size is `false` and `join` drops it, leaving "0 selected".
  const selectedTitle = join(
    texts.pick(`已选 ${selected.length} 项`, `已選 ${selected.length} 項`, `${selected.length} selected`),
    selected.length > 0 && formatByteSize(selectedSize),
  );
  // While a mode is on, the page may not be popped. `onPop` then gets `false` and leaves the mode
  // instead; after a real pop there is nothing to do.
  return (
    <PopScope canPop={!isSelecting && !isSearching} onPop={(popped) => !popped && leaveMode()}>
      <NPageScaffold
        title={isSelecting ? selectedTitle : texts.pick("下载", "下載", "Downloads")}
        onClose={isSelecting ? leaveMode : null}
        actions={
          !isSelecting && (
            <>
              {views.length > 0 && (
                <NToolbarButton
                  icon={isSearching ? glyphs.x : glyphs.search}
                  label={
                    isSearching
                      ? texts.pick("结束搜索", "結束搜尋", "End search")
                      : texts.pick("搜索", "搜尋", "Search")
                  }
                  onPressed={isSearching ? endSearch : () => setIsSearching(true)}
                />
              )}
              <NToolbarButton
                icon={glyphs.ellipsisVertical}
                label={texts.pick("更多", "更多", "More")}
                onPressed={showMore}
              />
            </>
          )
        }
        bottom={
          isSearching &&
          !isSelecting && (
            <div className={styles.search} ref={focusField}>
              <NSearchField
                hint={texts.pick("搜索下载", "搜尋下載", "Search downloads")}
                onChanged={(text) => {
                  model.searchText = text;
                }}
              />
            </div>
          )
        }
      >
        <div ref={frame} className={styles.frame}>
          {views.length === 0 ? (
            <NothingYet texts={texts} />
          ) : (
            <Blocks model={model} handler={handler} isWide={isWide} />
          )}
          {!isWide && !isSelecting && model.canFilter && (
            <NBottomBar>
              <NBarSurface>
                <div className={styles.filter}>
                  <NUnderlineTabs
                    labels={[texts.pick("全部", "全部", "All"), inProgress(texts), finished(texts)]}
                    selectedIndex={filters.indexOf(model.filter)}
                    onSelect={(index) => {
                      // The `!` holds because there are as many tabs as filters.
                      model.filter = filters[index]!;
                    }}
                  />
                </div>
              </NBarSurface>
            </NBottomBar>
          )}
          {isSelecting && (
            <NSelectionBar
              title={selectedTitle}
              selectAllLabel={texts.pick("全选", "全選", "Select all")}
              onSelectAll={() => model.toggleAll()}
              actions={selectionActions(texts, handler)}
            />
          )}
        </div>
      </NPageScaffold>
    </PopScope>
  );
}

/**
 * Shown only while the model has views. Lays out both blocks, and leaves out a block whose list is
 * empty.
 */
function Blocks(props: { model: DownloadsViewModel; handler: DownloadActionHandler; isWide: boolean }) {
  const { model, handler, isWide } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // While this is null, the heading of the finished block goes without the free space.
  const free = useFreeBytes(model.manager);
  // The filter tabs exist only in the narrow layout, so each layout reads its own pair of lists.
  const active = isWide ? model.allActive : model.active;
  const done = isWide ? model.allDone : model.done;
  const { totalSpeed, isSelecting } = model;
  // The page has already dealt with having no downloads, so empty lists here mean that nothing
  // matches the search or the filter.
  if (active.length + done.length === 0) {
    return (
      <div className={styles.scroller}>
        <NStatusPanel
          icon={glyphs.search}
          title={texts.pick("没有匹配的下载", "沒有匹配的下載", "No matching downloads")}
        />
      </div>
    );
  }
  // One download that can be paused is enough. Those that would lose their file by stopping have
  // `canPause` false and don't count.
  const canPause = active.some((view) => isUnderWay(view) && view.canPause);
  const canResume = active.some(({ state }) => state === "paused");
  // Pausing wins: with one running and one paused download the button says "Pause all", and
  // "Resume all" comes once nothing is left to pause. If neither is possible, the button isn't
  // drawn, nor is it for a single download.
  const all = canPause
    ? { label: texts.pick("全部暂停", "全部暫停", "Pause all"), onPressed: () => model.pauseAllActive() }
    : { label: texts.pick("全部继续", "全部繼續", "Resume all"), onPressed: () => model.resumeAllPaused() };
  return (
    <div className={styles.scroller}>
      <div className={`${styles.blocks} ${isWide ? styles.wide : ""} ${isSelecting ? styles.aboveBar : ""}`}>
        {active.length > 0 && (
          <Block
            title={inProgress(texts)}
            detail={totalSpeed > 0 ? speedTextOf(totalSpeed) : null}
            action={
              !isSelecting &&
              active.length > 1 &&
              (canPause || canResume) && <NActionButton {...all} textOnly size="compact" />
            }
          >
            <DownloadList views={active} model={model} handler={handler} />
          </Block>
        )}
        {done.length > 0 && (
          <Block
            title={finished(texts)}
            detail={
              free !== null
                ? texts.pick(
                    `手机还可用 ${formatByteSize(free)}`,
                    `手機還可用 ${formatByteSize(free)}`,
                    `${formatByteSize(free)} free`,
                  )
                : null
            }
          >
            <DownloadList views={done} model={model} handler={handler} />
          </Block>
        )}
      </div>
    </div>
  );
}

/**
 * The label gives the section a name, which makes it a region that screen readers can list and
 * jump to.
 */
function Block(props: { title: string; detail: string | null; action?: ReactNode; children: ReactNode }) {
  const { title, detail, action, children } = props;
  return (
    <section className={styles.block} aria-label={title}>
      <header className={styles.heading}>
        <h2 className={styles.title}>{title}</h2>
        <span className={styles.detail}>{detail}</span>
        {action}
      </header>
      {children}
    </section>
  );
}

/**
 * For a list without any downloads; a search without results gets its own panel in `Blocks`.
 */
function NothingYet({ texts }: { texts: NimbrelPagesLocalizations }) {
  return (
    <div className={styles.scroller}>
      <NStatusPanel
        icon={glyphs.download}
        title={texts.pick("还没有下载", "還沒有下載", "No downloads yet")}
        message={texts.pick(
          "从网页上下载的文件和视频会放在这里",
          "從網頁上下載的檔案和影片會放在這裡",
          "Files and videos you download will appear here",
        )}
      />
    </div>
  );
}

/** Unfinished downloads can be stopped, finished ones can be deleted. */
function selectionActions(texts: NimbrelPagesLocalizations, handler: DownloadActionHandler): NSelectionAction[] {
  // Reads the selection at the time of the render, so the buttons change with each download that
  // is selected or let go.
  const { model } = handler;
  const { selected } = model;
  // Gives null in place of the action while nothing is selected, so the button has nothing to run.
  const onlyWith = (action: () => unknown) => (selected.length > 0 ? action : null);
  const remove = {
    icon: glyphs.listX,
    label: texts.pick("移除记录", "移除記錄", "Remove"),
    onTap: onlyWith(() => handler.removeSelectedRecords()),
  };
  // An empty selection comes here too, so the bar starts with these two buttons, both without an
  // action. One completed download is enough as well: together with a running one, it offers
  // removing and deleting but no pausing.
  if (selected.length === 0 || selected.some(({ state }) => state === "completed")) {
    const label = texts.pick("删除文件", "刪除檔案", "Delete files");
    return [
      remove,
      { icon: glyphs.trash2, label, onTap: onlyWith(() => handler.deleteSelectedFiles()), destructive: true },
    ];
  }
  // From here on the selection has at least one download and no completed one, so the actions
  // below need no `onlyWith`.
  const canPause = selected.some((view) => isUnderWay(view) && view.canPause);
  const canResume = selected.some(({ state }) => state === "paused");
  // Paused downloads are named separately because they too can still be cancelled.
  const canCancel = selected.some((view) => isUnderWay(view) || view.state === "paused");
  // Actions that fit none of the selected downloads are left out. A mixed selection can show
  // pausing and resuming together, and removing is offered in every case.
  return [
    ...(canPause
      ? [{ icon: glyphs.pause, label: texts.pick("暂停", "暫停", "Pause"), onTap: () => model.pauseSelected() }]
      : []),
    ...(canResume
      ? [{ icon: glyphs.play, label: texts.pick("继续", "繼續", "Resume"), onTap: () => model.resumeSelected() }]
      : []),
    ...(canCancel
      ? [{ icon: glyphs.x, label: texts.pick("取消下载", "取消下載", "Cancel"), onTap: () => model.cancelSelected() }]
      : []),
    remove,
  ];
}

/**
 * Serves as tab label and as block title, so the two can't drift apart.
 */
function inProgress(texts: NimbrelPagesLocalizations): string {
  return texts.pick("进行中", "進行中", "In progress");
}

function finished(texts: NimbrelPagesLocalizations): string {
  return texts.pick("已完成", "已完成", "Finished");
}

/**
 * Used as a ref: React calls it with the element when the search field appears and with null when
 * it goes, hence the `?.`. It must stay outside the component, since a function made anew on each
 * render would be called again each time and pull the focus back.
 */
function focusField(element: HTMLElement | null): void {
  element?.querySelector("input")?.focus();
}
