/*
 * Lays out the hub: the month card, the task lists, rows that lead to other sections, the level
 * and the rules. Everything comes from the one hub answer, which has to be there before HubSection
 * renders. Brand flags decide on the month and the tasks, while the rows depend on whether their
 * section is on.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { BrandPack } from "../../brand/brand-pack.ts";
import type { NHue } from "../../brand/brand-palette.ts";
import { FeatureFlags } from "../../brand/feature-flags.ts";
import { NInfoRow } from "../../kit/content/rows/info-row.tsx";
import { NListGroup } from "../../kit/content/rows/list-group.tsx";
import { NHeaderPanel } from "../../kit/content/tiles/surface-card.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { useTheme } from "../../kit/use-theme.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier } from "../../toolkit/use-value.ts";
import { activitySectionTitle } from "../activity-sections.ts";
import { type ActivityParts, isSectionOn } from "./activity-parts.ts";
import { type Hub, type Month, sentencesOf } from "./bridge-methods.ts";
import styles from "./hub-section.module.css";
import { MonthCard } from "./month-card.tsx";
import { SmallPrint } from "./small-print.tsx";
import { TaskList, tasksOf } from "./task-list.tsx";

/** The month, what else there is to earn, and the ways to the other sections. */
export function HubSection({ center, open }: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { sheetRadius } = useTheme().tokens;
  // Non-null because Loaded, in shown-section.tsx, renders its children only once the answer has a
  // value.
  const hub = useNotifier(center.hub).value!;
  const { activityCheckin, activityTasks } = FeatureFlags;
  // `new` is a reserved word and can't name a variable, hence `first`.
  const { daily, grow, new: first } = hub.tasks;
  // Built once and placed either above or below the other lists. With no such tasks it doesn't
  // matter where: every() is true for an empty list, and TaskList then shows nothing.
  const begins = <TaskList center={center} title={texts.pick("刚开始", "剛開始", "To begin with")} tasks={first} />;
  // Once these tasks are done, they stand below those that come back every day.
  const hasBegun = first.every(({ state }) => state === "claimed");
  return (
    <>
      {BrandPack.current.isFeatureEnabled(activityCheckin) && isMonth(hub.sign) && (
        <div className={styles.month}>
          <NHeaderPanel radius={sheetRadius} rim={2}>
            <MonthCard center={center} hub={hub} />
          </NHeaderPanel>
        </div>
      )}
      {BrandPack.current.isFeatureEnabled(activityTasks) && (
        <>
          {!hasBegun && begins}
          <TaskList center={center} title={texts.pick("每天", "每天", "Every day")} tasks={daily} />
          <TaskList center={center} title={texts.pick("慢慢来", "慢慢來", "Take your time")} tasks={grow} />
          {hasBegun && begins}
        </>
      )}
      <NListGroup>
        {ways.map(([section, icon, hue]) => {
          // Without tasks the AI row would lead to an empty section; the others need only be
          // switched on.
          const hasSomething = section !== "ai" || tasksOf(hub, "ai").length > 0;
          return (
            isSectionOn(section) &&
            hasSomething && (
              <NInfoRow
                key={section}
                title={activitySectionTitle(texts, section)}
                icon={icon}
                hue={hue}
                chevron
                onTap={() => open(section)}
              />
            )
          );
        })}
        {hub.level !== null && <LevelRow hub={hub} />}
      </NListGroup>
      <SmallPrint sentences={[...sentencesOf(hub.rules, "checkin"), ...sentencesOf(hub.rules, "tasks")]} />
    </>
  );
}

const ways: readonly [section: "welfare" | "claims" | "invite" | "ai", icon: Glyph, hue: NHue][] = [
  ["welfare", glyphs.gift, "pink"],
  ["claims", glyphs.receipt, "purple"],
  ["invite", glyphs.userPlus, "cyan"],
  ["ai", glyphs.stars, "blue"],
];

/** A server without check-ins sends zeros. */
function isMonth({ year, month, daysInMonth, firstWeekday }: Month): boolean {
  // Both bounds count. Zeros fail at the year already, so the card is left out. MonthCard relies
  // on this when it builds dates and puts 0 to 6 blank cells before the first.
  const isWithin = (value: number, least: number, most: number) => value >= least && value <= most;
  return (
    isWithin(year, 1, 9999) && isWithin(month, 1, 12) && isWithin(daysInMonth, 28, 31) && isWithin(firstWeekday, 0, 6)
  );
}

function LevelRow({ hub: { level, tier, rights } }: { hub: Hub }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { vipDays: days } = rights;
  const left = days === 1 ? "1 more day" : `${days} more days`;
  // Without a number of days the row says just "VIP", and `left` goes unused. With 1 it reads
  // "VIP, 1 more day", with 12 "VIP, 12 more days". Other tiers get no subtitle.
  const isLimited = typeof days === "number";
  const vip = isLimited ? texts.pick(`VIP 还有 ${days} 天`, `VIP 還有 ${days} 天`, `VIP, ${left}`) : "VIP";
  return (
    <NInfoRow
      title={texts.pick(`等级 ${level}`, `等級 ${level}`, `Level ${level}`)}
      subtitle={tier === "vip" ? vip : null}
      icon={glyphs.star}
      hue="blue"
    />
  );
}
