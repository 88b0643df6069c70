/*
 * Shows a member's points balance above two tabs, one for the ledger of points entries and one for
 * exchange claims. Both lists stay mounted with a cursor-paged controller each, so switching tabs
 * only changes which one is hidden. Entries and claims are reduced to the same plain strings and a
 * sign flag before they reach the shared row, which does the layout. Tapping a claim opens a sheet
 * made from the claim already in hand, without another request.
 */
import { useState } from "react";
import pages from "../account/account-pages.module.css";
import { accountText } from "../account/account-texts.ts";
import { useLoad, useOtherLanguage } from "../account/use-load.tsx";
import { formatDateTime } from "../base/format-time.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import type { PressAction } from "../kit/press.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { NSegmentedTabs } from "../kit/shells/segmented-tabs.tsx";
import type { NTone } from "../kit/tone.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned } from "../toolkit/use-value.ts";
import lists from "./member-lists.module.css";
import type { PointsEntry, WelfareClaim } from "./member-records.ts";
import type { MemberServices } from "./member-services.ts";
import styles from "./points-records-page.module.css";
import { loadErrorText } from "./reward-error-texts.ts";
import { NStatTile, StatCard } from "./stat-tile.tsx";

export function pointsRecordsTitle(texts: NimbrelPagesLocalizations): string {
  return texts.pick("积分记录", "積分記錄", "Points records");
}

/** Where the member's points have come from, and what they have become. */
export function PointsRecordsPage({ services }: { services: MemberServices }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // The index ties three places together: the order of the tab labels and the two `hidden` checks.
  // 0 is the ledger and 1 the exchanges, so a reordering must change all of them.
  const [tab, setTab] = useState(0);
  // An error here only takes away the card: the lists load on their own and stay usable. A null
  // value without an error is shown as "-" by the stat tile.
  const balance = useLoad(() => services.benefits.pointsBalance());
  return (
    <NPageScaffold title={pointsRecordsTitle(texts)}>
      <div className={`${pages.page} ${lists.frame}`}>
        {balance.error === null && (
          <div className={styles.balance}>
            <StatCard>
              <NStatTile value={balance.value} label={texts.pick("可用积分", "可用積分", "Available")} />
            </StatCard>
          </div>
        )}
        <NSegmentedTabs
          labels={[texts.pick("积分流水", "積分流水", "Ledger"), texts.pick("兑换与领取", "兌換與領取", "Exchanges")]}
          selectedIndex={tab}
          onChanged={setTab}
        />
        <div className={styles.lists}>
          <div hidden={tab !== 0}>
            <LedgerList services={services} />
          </div>
          <div hidden={tab !== 1}>
            <ExchangeRecordsList services={services} />
          </div>
        </div>
      </div>
    </NPageScaffold>
  );
}

function LedgerList({ services: { benefits } }: { services: MemberServices }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // The controller hands over the cursor for each page, and the list passes it on untouched to the
  // benefits call.
  const entries = useOwned(() => cursorPagedController((cursor) => benefits.pointsEntries(cursor)));
  return (
    <NPagedListView
      controller={entries}
      itemBuilder={(entry) => <PointsEntryRow entry={entry} />}
      emptyIcon={glyphs.coins}
      emptyText={texts.pick("暂无积分记录", "暫無積分記錄", "No points records")}
      {...useListTexts()}
    />
  );
}

function ExchangeRecordsList({ services: { member } }: { services: MemberServices }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const claims = useOwned(() => cursorPagedController((cursor) => member.welfareClaims(cursor)));
  // A claim's title is `reward.label`, text that comes with the record, so another language needs
  // the claims read again. The ledger picks its titles from `kinds` while rendering and needs no
  // such refresh.
  useOtherLanguage(() => claims.refresh());
  return (
    <NPagedListView
      controller={claims}
      itemBuilder={(claim) => <ExchangeRecordRow claim={claim} />}
      emptyIcon={glyphs.receipt}
      emptyText={texts.pick("暂无兑换或领取记录", "暫無兌換或領取記錄", "No exchange or claim records")}
      {...useListTexts()}
    />
  );
}

/**
 * Both lists spread this into their props while rendering. It calls a hook, so it must run
 * unconditionally on every render of the list. Errors that are no ApiException end up as the
 * general "Couldn't load" text.
 */
function useListTexts() {
  const texts = pagesLocalizationsOf(useUiContext());
  return {
    errorText: (error: unknown) => loadErrorText(texts, error),
    retryLabel: accountText(texts, "tapToRetry"),
  };
}

/** In simplified Chinese, traditional Chinese and English. */
const kinds: Readonly<Record<string, readonly [string, string, string]>> = {
  grant: ["获得积分", "獲得積分", "Points earned"],
  spend: ["消费积分", "消費積分", "Points spent"],
  purchase: ["购买积分", "購買積分", "Points purchased"],
  refund: ["退回积分", "退回積分", "Points refunded"],
  adjustment: ["积分调整", "積分調整", "Points adjusted"],
  reversal: ["积分撤销", "積分撤銷", "Points reversed"],
  expiry: ["积分到期", "積分到期", "Points expired"],
};

/**
 * The sign of `delta` decides both the text and the flag: 30 gives "+30" and positive, -5 gives
 * "-5" and not positive, and 0 gives a bare "0" that isn't positive either.
 */
function PointsEntryRow({ entry: { kind, delta, at } }: { entry: PointsEntry }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // A kind that the table doesn't know still gets a row, titled "Points changed". The own-property
  // check matters because a plain object inherits members: a kind such as "toString" would
  // otherwise find a function, and spreading that into `pick` would throw.
  const title = Object.hasOwn(kinds, kind) ? kinds[kind]! : (["积分变动", "積分變動", "Points changed"] as const);
  return (
    <NRecordRow
      title={texts.pick(...title)}
      subtitle={formatDateTime(context, at)}
      amount={delta > 0 ? `+${delta}` : String(delta)}
      positive={delta > 0}
    />
  );
}

/**
 * A claim holds its price as a cost without a sign, so the minus is put in front here: a price of
 * 200 reads "-200". That is also why the row is never marked positive.
 */
function ExchangeRecordRow({ claim }: { claim: WelfareClaim }) {
  const context = useUiContext();
  return (
    <NRecordRow
      title={claim.reward.label}
      subtitle={formatDateTime(context, claim.at)}
      amount={`-${claim.price}`}
      positive={false}
      badge={deliveredText(pagesLocalizationsOf(context))}
      onTap={() => showExchangeRecordDetail(context, claim)}
    />
  );
}

/**
 * Serves as the badge of the row and as the status in the sheet, so the two can't disagree. It
 * reads nothing from the claim.
 */
function deliveredText(texts: NimbrelPagesLocalizations): string {
  return texts.pick("已到账", "已到賬", "Delivered");
}

/**
 * This runs from a tap and not during rendering, so it can't call hooks and takes the context from
 * the row. The texts are picked once, before the sheet is shown, and its builder reuses them.
 */
function showExchangeRecordDetail(context: UiContext, { id, reward, price, at }: WelfareClaim): Promise<void> {
  const texts = pagesLocalizationsOf(context);
  // Each label is also the React key of its row, so labels must differ from each other in each
  // language. `as const` keeps the pairs as tuples, which lets the sheet take them apart as label
  // and value.
  const rows = [
    [texts.pick("状态", "狀態", "Status"), deliveredText(texts)],
    [texts.pick("订单号", "訂單號", "Order no."), id],
    [texts.pick("时间", "時間", "Time"), formatDateTime(context, at)],
    [texts.pick("消耗积分", "消耗積分", "Points spent"), texts.pick(`${price} 积分`, `${price} 積分`, `${price} pts`)],
  ] as const;
  return showAdaptiveSheet(
    context,
    () => (
      <div className={styles.detail}>
        <NListGroup>
          {rows.map(([label, value]) => (
            <NInfoRow key={label} title={label} trailing={<span className={styles.value}>{value}</span>} />
          ))}
        </NListGroup>
      </div>
    ),
    reward.label,
  );
}

/**
 * Knows nothing of entries or claims; callers format the amount and decide separately whether it
 * counts as positive. React writes `data-positive` out as "true" or "false", so a style has to
 * match the value and not the mere presence of the attribute. Without a badge text, no badge is
 * rendered.
 */
function NRecordRow(props: {
  title: string;
  subtitle: string;
  amount: string;
  positive: boolean;
  badge?: string;
  badgeTone?: NTone;
  onTap?: PressAction;
}) {
  const { title, subtitle, amount, positive, badge, badgeTone = "accent", onTap } = props;
  return (
    <NListTile
      className={lists.row}
      title={title}
      titleMaxLines={2}
      subtitle={subtitle}
      trailing={
        <span className={styles.amount}>
          <b data-positive={positive}>{amount}</b>
          {badge && <NBadge text={badge} tone={badgeTone} />}
        </span>
      }
      trailingGap={12}
      onTap={onTap}
    />
  );
}
