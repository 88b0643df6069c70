/*
 * Carries out what the tab switcher's buttons and cards ask for, by passing each request on to the
 * page's tab manager or database and reporting the outcome in sheets, dialogs and toasts. Opening,
 * creating or bringing back a tab ends by setting `switcherOpen` to false, while closing leaves
 * the switcher up. Two pieces of state outlive a single call: the latest undo offer, which links
 * closing a tab with the list of recently closed ones, and a flag that blocks a second new tab.
 * Both belong to the instance, so the caller has to keep using the same one.
 */
import { isWebPageUrl } from "../addresses/page-kinds.ts";
import { appLocalizationsOf } from "../base/localizations.ts";
import type { PinResult } from "../data/speed-dial-site.ts";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { type NMenuEntry, showActionSheet } from "../kit/overlays/action-sheet.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { showToast, toastPresenterOf } from "../kit/overlays/toasts.tsx";
import { trackAction } from "../reporting/brand-events.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { ClosedTab } from "../tabs/tab-manager.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import type { TabActions } from "./tab-grid.tsx";
import { displayTitle } from "./tab-title.ts";

/** What the buttons and cards of the tab switcher do. Whatever opens a tab also closes the switcher. */
export class TabSwitcherActions implements TabActions {
  readonly #page: BrowserPageState;
  readonly #context: UiContext;
  /** The offer to bring back the tab that was closed last. */
  #offer: { closed: ClosedTab; hide(): void } | null = null;
  /** A slow phone takes a moment, and a second tap mustn't open another one. */
  #isOpeningNew = false;

  constructor(page: BrowserPageState, context: UiContext) {
    this.#page = page;
    this.#context = context;
  }

  finish(): void {
    this.#page.switcherOpen.value = false;
  }

  /**
   * The switcher goes only after the activation has finished. If that fails, it stays open.
   */
  async open(tab: BrowserTab): Promise<void> {
    trackTabsAction("tab_switch", tab.incognito);
    await this.#page.tabs.activate(tab);
    this.finish();
  }

  async openNew(incognito: boolean): Promise<void> {
    if (this.#isOpeningNew) return;
    this.#isOpeningNew = true;
    trackTabsAction(incognito ? "tab_incognito" : "tab_new");
    try {
      await this.#page.tabs.newTab({ incognito });
      this.finish();
    } finally {
      // Cleared on failure too, or this instance could not open a new tab again.
      this.#isOpeningNew = false;
    }
  }

  async close(tab: BrowserTab): Promise<void> {
    const { tabs } = this.#page;
    // Read before the tab is closed, because the toast names it afterwards.
    const title = displayTitle(this.#context, tabs, tab);
    const toasts = toastPresenterOf(this.#context);
    trackTabsAction("tab_close", tab.incognito);
    // A closed tab that can return is held until it is either reopened or let go, so both toast
    // callbacks below are needed. Without a result there is nothing to undo and no toast.
    const closed = await tabs.closeTab(tab, { canReturn: true });
    if (!closed) return;
    const hide = toasts.show(this.#pick(`已关闭「${title}」`, `Closed "${title}"`), {
      action: {
        label: this.#pick("撤销", "Undo"),
        onPressed: () => tabs.reopenClosed(closed),
        onGone: () => tabs.letGo(closed),
      },
    });
    // Only the newest offer is remembered here. Older toasts still work on their own tab, which
    // their callbacks have captured.
    this.#offer = { closed, hide };
  }

  async showMore(incognito: boolean): Promise<void> {
    const label = this.#pick("全部关闭", "Close all");
    const onTap = () => this.#closeAll(incognito, label);
    await showActionSheet(this.#context, [
      { icon: glyphs.listX, label, onTap, enabled: this.#page.tabs.tabs.some((tab) => tab.incognito === incognito) },
    ]);
  }

  async #closeAll(incognito: boolean, confirmLabel: string): Promise<void> {
    const { tabs } = this.#page;
    // Counted anew on the tap, since tabs may have changed while the sheet was open. With none
    // left, no question is asked.
    const count = tabs.tabs.filter((tab) => tab.incognito === incognito).length;
    if (count === 0) return;
    const question = this.#pick(
      `关闭这里的全部 ${count} 个标签?`,
      count === 1 ? "Close the one tab here?" : `Close all ${count} tabs here?`,
    );
    if (await showConfirmDialog(this.#context, question, { confirmLabel })) await tabs.closeAll(incognito);
  }

  async showRecentlyClosed(): Promise<void> {
    const { tabs } = this.#page;
    // Resolves with the entry whose row was tapped. Without a choice, nothing is reopened and the
    // switcher stays.
    const chosen = await showAdaptiveSheet<ClosedTab>(
      this.#context,
      (close) => (
        <NListGroup>
          {tabs.recentlyClosed.map((closed) => (
            <NInfoRow
              key={tabs.recentlyClosed.indexOf(closed)}
              title={closed.title || closed.url}
              subtitle={closed.url}
              subtitleLines={1}
              icon={glyphs.globe}
              hue="blue"
              onTap={() => close(closed)}
            />
          ))}
        </NListGroup>
      ),
      this.#pick("最近关闭", "Recently closed"),
    );
    if (!chosen) return;
    // Withdraws the undo toast for this very entry before it is reopened, so that the toast
    // doesn't go on offering a tab that is already back.
    if (chosen === this.#offer?.closed) this.#offer.hide();
    const tab = await tabs.reopenClosed(chosen);
    // Even when nothing could be reopened, the switcher closes.
    if (tab) await tabs.activate(tab);
    this.finish();
  }

  async showMenu(tab: BrowserTab): Promise<void> {
    const { tabs } = this.#page;
    const url = tabs.urlOf(tab);
    // For pages that aren't web pages the entries stay visible but can't be used.
    const enabled = isWebPageUrl(url);
    const entries: NMenuEntry[] = [
      {
        icon: glyphs.copy,
        label: this.#pick("复制网址", "Copy address"),
        enabled,
        onTap: () => this.#page.copyCurrentAddress(url),
      },
      {
        icon: glyphs.share2,
        label: this.#pick("分享", "Share"),
        enabled,
        onTap: () => this.#page.shareCurrentPage(tab),
      },
    ];
    // A pin stores address and title in the database, so it isn't offered for incognito tabs.
    if (!tab.incognito) {
      const label = this.#pick("固定到新标签页", "Pin to new tab page");
      entries.push({ icon: glyphs.pin, label, enabled, onTap: () => this.#pin(url, tabs.titleOf(tab)) });
    }
    await showActionSheet(this.#context, entries);
  }

  async #pin(url: string, title: string): Promise<void> {
    const result = await this.#page.services.database.pinSpeedDialSite(url, title);
    // The write takes time, and the UI that would show the toast may be gone by then.
    if (this.#context.mounted) showToast(this.#context, this.#pick(...pinTexts[result]));
  }

  #pick(chinese: string, english: string): string {
    return appLocalizationsOf(this.#context).pick(chinese, english);
  }
}

const pinned = ["已固定到新标签页", "Pinned to new tab page"] as const;
/**
 * A site that was pinned before gets the same answer as a new one. The `Record` type makes a new
 * `PinResult` without texts a compile error.
 */
const pinTexts: Readonly<Record<PinResult, readonly [chinese: string, english: string]>> = {
  ok: pinned,
  duplicate: pinned,
  full: ["最多固定 11 个网站", "You can pin up to 11 sites"],
  invalidUrl: ["请输入网址, 例如 https://example.com", "Enter a web address, such as https://example.com"],
};

/**
 * For new tabs the action name itself tells the kind, so `openNew` leaves `incognito` at its
 * default.
 */
function trackTabsAction(action: "tab_switch" | "tab_new" | "tab_incognito" | "tab_close", incognito = false): void {
  trackAction("tabs", action, { itemType: "tab", incognito });
}
