/*
 * Adds live member data to two launcher tiles: today's check-in and the offers that points can
 * buy. Each component reads the snapshot through useValue and falls back to the plain tile while
 * there is none. Otherwise it builds rows for a status card shown on hover, and the helpers at the
 * end supply the balance line and the next milestone.
 */
import type { ComponentProps } from "react";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../../base/localizations.ts";
import { NLauncherTile } from "../../kit/content/tiles/launcher-tile.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { isSectionOn } from "../../member/activity-pages/activity-parts.ts";
import type { CheckinCalendar } from "../../member/member-records.ts";
import type { MemberSnapshot } from "../../member/member-snapshot.ts";
import { hasPoints, milestoneName, missingText, pointsText, shortReward } from "../../member/rewards.ts";
import { type ValueListenable, ValueNotifier } from "../../toolkit/change-notifier.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { ShortcutStatusCard, type StatusCardRow } from "./shortcut-status-card.tsx";

interface MemberTileProps {
  readonly tile: ComponentProps<typeof NLauncherTile>;
  /** Null where the tile says nothing of it. */
  readonly member: ValueListenable<MemberSnapshot | null> | null;
}

/**
 * Nothing here sets it, so it stays null. It gives useValue something to listen to when a tile has
 * no member source, and the hook runs on every render as React requires.
 */
const unknown = new ValueNotifier<MemberSnapshot | null>(null);

/** What today's check-in brings while it is open. Done, it asks for nothing. */
export function CheckinTile({ tile, member }: MemberTileProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  const snapshot = useValue(member ?? unknown);
  if (!snapshot) return <NLauncherTile {...tile} />;
  const { calendar, points } = snapshot;
  const { signed, today, dayPoints } = calendar;
  const isDone = signed.has(today);
  // A day without an entry counts as 0 points. The same text serves as the tile's label and the
  // card's action, and both disappear once today is signed.
  const reward = shortReward({ kind: "points", amount: dayPoints.get(today) ?? 0, label: "" });
  const next = nextMilestone(texts, calendar);
  return (
    <NLauncherTile
      {...tile}
      icon={isDone ? glyphs.circleCheck : tile.icon}
      statusLabel={isDone ? null : reward}
      hoverCard={
        <ShortcutStatusCard
          heading={tile.title}
          subtitle={balanceText(texts, points)}
          rows={next ? [next] : []}
          footer={
            isDone
              ? texts.pick("今日已签到", "今日已簽到", "Checked in today")
              : texts.pick("今天还没签到", "今天還沒簽到", "Today is still open")
          }
          footerAction={isDone ? null : reward}
        />
      }
    />
  );
}

const MAX_OFFERS = 3;

/** What the points are enough for, or soon will be. */
export function ActivityTile({ tile, member }: MemberTileProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  const snapshot = useValue(member ?? unknown);
  if (!snapshot || !isSectionOn("welfare")) return <NLauncherTile {...tile} />;
  const { points, welfare } = snapshot;
  // The filter makes a new array, so the sort leaves the snapshot's own list alone. Sorting comes
  // before the cut, which keeps the cheapest offers that are still available.
  const rows = welfare
    .filter(({ soldOut, monthlyLeft }) => !soldOut && monthlyLeft > 0)
    .sort((a, b) => a.price - b.price)
    .slice(0, MAX_OFFERS)
    .map(({ reward, price }): StatusCardRow => {
      // An unknown balance is treated as enough, so the row shows the price and no progress. With
      // 350 points and a price of 500, the row tells of the missing 150 and its progress is 0.7.
      const isEnough = points === null || points >= price;
      return {
        label: reward.label,
        detail: isEnough ? pointsText(texts, price) : missingText(texts, price - points),
        progress: isEnough ? null : points / price,
      };
    });
  const subtitle = balanceText(texts, points);
  return (
    <NLauncherTile {...tile} hoverCard={<ShortcutStatusCard heading={tile.title} subtitle={subtitle} rows={rows} />} />
  );
}

/**
 * Null leaves the card without a balance, either because it isn't known or because hasPoints says
 * no.
 */
function balanceText(texts: NimbrelPagesLocalizations, points: number | null): string | null {
  return points === null || !hasPoints() ? null : pointsText(texts, points);
}

function nextMilestone(
  texts: NimbrelPagesLocalizations,
  { milestones, signed, daysInMonth }: CheckinCalendar,
): StatusCardRow | null {
  // Takes the first match in the order given, without sorting. Milestones whose reward has no
  // short text are passed over, since the label needs one.
  const next = milestones.find(({ reached, reward }) => !reached && shortReward(reward) !== null);
  if (!next) return null;
  // A full-month milestone is measured by the length of the month: 12 signed days out of 30 give
  // "12/30" and a progress of 0.4.
  const days = next.fullMonth ? daysInMonth : next.days;
  return {
    label: `${milestoneName(texts, next)}: ${shortReward(next.reward)}`,
    detail: `${signed.size}/${days}`,
    progress: signed.size / days,
  };
}
