/*
 * Shows the month's check-ins, the points and the tasks out of one loaded hub state, and books the
 * rewards a member asks for. Checking in and claiming both go through `book`, which sends the
 * request, patches the loaded hub with the helpers at the end, shows a toast and then loads again,
 * so that the server's figures replace the patched ones. The month card and the task rows share
 * one `RewardBookings`, whose `isBusy` reaches their buttons. Which parts appear depends on the
 * brand's feature flags.
 */
import { type CSSProperties, useEffect, useState } from "react";
import { LoadedPage } from "../account/loaded-page.tsx";
import { useLoad } from "../account/use-load.tsx";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NBadge } from "../kit/content/rows/badges.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { NProgressRow } from "../kit/content/rows/progress-row.tsx";
import { type NCalendarDay, NCalendarGrid } from "../kit/content/tiles/calendar-grid.tsx";
import { NHeaderPanel, NSurfaceCard } from "../kit/content/tiles/surface-card.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import { appLifecycle } from "../toolkit/app-lifecycle.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import styles from "./check-in-page.module.css";
import type { MemberApi } from "./member-api.ts";
import type { CheckinCalendar, ClaimResult, MemberHubState, MemberReward, MemberTask } from "./member-records.ts";
import { RewardBookings } from "./reward-bookings.ts";
import { loadErrorText, rewardActionErrorText } from "./reward-error-texts.ts";
import { hasPoints, visibleLabel } from "./rewards.ts";
import { NStatTile, StatCard } from "./stat-tile.tsx";

/** Today's check-in and the tasks, for when there are no activity pages. */
export function CheckinTasksPage({ api }: { api: MemberApi }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { radiusL } = useTheme().tokens;
  const load = useLoad(() => api.hub());
  // Kept in state so that one instance lasts as long as the page. With a new one for each render,
  // the buttons would watch other bookings than the one under way.
  const [bookings] = useState(() => new RewardBookings());
  // Holds the name of the day rather than a yes or no, so the mark goes away by itself once the
  // calendar has moved on to another day.
  const [freshDay, setFreshDay] = useState<string | null>(null);
  // A day may have passed since somebody last looked.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what it calls is the same at all times.
  useEffect(() => appLifecycle.onResume(() => void load.refresh()), []);

  /** Books a reward and shows it at once, then loads what the server knows. */
  async function book(
    what: string,
    send: (key: string) => Promise<ClaimResult>,
    done: { readonly text: string; readonly show: () => void },
  ) {
    // Without a result, or once the page has gone, this ends early with neither a toast nor a
    // reload. Otherwise the points are added first and `done.show` then marks the day or the task,
    // each as a change of the hub that is already loaded.
    try {
      const result = await bookings.book(what, send);
      if (!result || !context.mounted) return;
      load.change((hub) => withReward(hub, result));
      done.show();
      const label = visibleLabel(result.reward);
      const text = label ? texts.pick(`获得 ${label}`, `獲得 ${label}`, `You got ${label}`) : done.text;
      showToast(context, text, { tone: "success" });
    } catch (error) {
      if (!context.mounted) return;
      showToast(context, rewardActionErrorText(texts, error), { tone: "error" });
    }
    // Reached after an error too: the server may have booked the reward although its answer got
    // lost, and only loading again shows that.
    void load.refresh();
  }

  // A new day has new keys: an answer that got lost yesterday says nothing of today.
  const checkIn = (day: string) =>
    book(`check-in ${day}`, (key) => api.checkin(key), {
      text: texts.pick("今日已签到", "今日已簽到", "Checked in today"),
      show() {
        load.change(withToday);
        setFreshDay(day);
      },
    });
  // The id keeps the tasks of one day apart, and the day lets a task with the same id be booked
  // anew tomorrow.
  const claim = (day: string, { id }: MemberTask) =>
    book(`task ${id} ${day}`, (key) => api.claimTask(id, key), {
      text: texts.pick("已领取", "已領取", "Claimed"),
      show: () => load.change((hub) => withClaimed(hub, id)),
    });

  return (
    <LoadedPage
      title={texts.pick("签到与任务", "簽到與任務", "Check-in & tasks")}
      load={load}
      errorText={loadErrorText}
      refreshable
    >
      {(hub) => {
        const { calendar, level } = hub;
        // The three lists become one group, with new tasks first. Their ids serve as React keys
        // and find the claimed task again, so an id must not occur twice, not even in different
        // lists.
        const tasks = [...hub.newTasks, ...hub.dailyTasks, ...hub.growTasks];
        const hasCheckin = isOn("activityCheckin");
        // Taken from the loaded calendar and not from the device's clock, so the booking, the
        // fresh mark and the highlighted day agree even where the two differ.
        const day = dayName(calendar);
        return (
          <>
            <div className={styles.cards}>
              {(hasPoints() || hasCheckin) && (
                <StatCard>
                  {hasPoints() && (
                    <NStatTile value={level.points} label={texts.pick("积分余额", "積分餘額", "Balance")} />
                  )}
                  {hasCheckin && (
                    <NStatTile
                      value={calendar.signed.size}
                      label={texts.pick("本月已签", "本月已籤", "Check-ins this month")}
                    />
                  )}
                </StatCard>
              )}
              {hasCheckin && (
                <NHeaderPanel radius={radiusL} rim={2}>
                  <MonthCard
                    calendar={calendar}
                    isFresh={freshDay === day}
                    bookings={bookings}
                    onCheckIn={() => checkIn(day)}
                  />
                </NHeaderPanel>
              )}
            </div>
            {isOn("activityTasks") &&
              (tasks.length > 0 ? (
                <NListGroup title={texts.pick("任务", "任務", "Tasks")}>
                  {tasks.map((task) => (
                    <TaskRow key={task.id} task={task} bookings={bookings} onClaim={() => claim(day, task)} />
                  ))}
                </NListGroup>
              ) : (
                <p className={styles.none}>{texts.pick("暂无任务", "暫無任務", "No tasks yet")}</p>
              ))}
          </>
        );
      }}
    </LoadedPage>
  );
}

/**
 * Takes just the two flags this page depends on, so a misspelt one fails the type check.
 */
function isOn(flag: "activityCheckin" | "activityTasks"): boolean {
  return BrandPack.current.isFeatureEnabled(FeatureFlags[flag]);
}

/**
 * The upper limit for the length of a month in a reply, so that a wrong figure can't make the grid
 * grow without end.
 */
const LONGEST_MONTH = 31;

/**
 * Draws the month and the button for today. It changes nothing itself: after `onCheckIn` the new
 * state comes back through `calendar` and `isFresh`.
 */
function MonthCard(props: {
  calendar: CheckinCalendar;
  /** Today was signed this very moment. */
  isFresh: boolean;
  bookings: RewardBookings;
  onCheckIn: () => Promise<void>;
}) {
  const { calendar, isFresh, bookings, onCheckIn } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  // Not tied to one booking: a task being claimed makes this button busy as well, unless today is
  // already signed.
  const isBusy = useValue(bookings.isBusy);
  const isSigned = calendar.signed.has(calendar.today);
  // Both figures are forced into what the grid can show: 40 days become 31, and a first weekday of
  // 9 becomes 6. The number of rows follows from them: 6 empty cells and 31 days make 37 cells,
  // hence 6 weeks, while 0 and 28 make 4.
  const days = Math.min(calendar.daysInMonth, LONGEST_MONTH);
  const leading = Math.min(Math.max(calendar.firstWeekday, 0), 6);
  return (
    <NSurfaceCard padding={12}>
      <div className={styles.month} style={{ "--weeks": Math.ceil((leading + days) / 7) } as CSSProperties}>
        <h2>{monthText(texts, calendar)}</h2>
        <NCalendarGrid
          leading={leading}
          days={Array.from({ length: days }, (_, i) => dayOf(calendar, i + 1, isFresh))}
        />
        <NActionButton
          filled={!isSigned}
          busy={isBusy && !isSigned}
          label={
            isSigned
              ? texts.pick("今日已签到", "今日已簽到", "Checked in today")
              : texts.pick("立即签到", "立即簽到", "Check in")
          }
          onPressed={isSigned ? null : onCheckIn}
        />
      </div>
    </NSurfaceCard>
  );
}

/**
 * Signed is asked before today, so today turns to "done" once it has been checked in. Whatever is
 * neither counts as "upcoming", days gone by included. Where points are shown, a day without an
 * entry in `dayPoints` reads "+0".
 */
function dayOf({ signed, today, dayPoints }: CheckinCalendar, day: number, isFresh: boolean): NCalendarDay {
  return {
    label: String(day),
    state: signed.has(day) ? "done" : day === today ? "today" : "upcoming",
    reward: hasPoints() ? `+${dayPoints.get(day) ?? 0}` : null,
    isFresh: isFresh && day === today,
  };
}

/**
 * Chinese puts the year first, as in "2024 年 5 月", and needs no separate traditional form; English
 * gets "5/2024".
 */
function monthText(texts: NimbrelPagesLocalizations, { year, month }: CheckinCalendar): string {
  const chinese = `${year} 年 ${month} 月`;
  return texts.pick(chinese, chinese, `${month}/${year}`);
}

function TaskRow(props: { task: MemberTask; bookings: RewardBookings; onClaim: () => Promise<void> }) {
  const { task, bookings, onClaim } = props;
  const { title, desc, reward, state, progress } = task;
  const texts = pagesLocalizationsOf(useUiContext());
  // While a booking runs, the claim buttons of all rows are disabled, not just the one that was
  // pressed.
  const isBusy = useValue(bookings.isBusy);
  // A state other than "claimable" and "claimed" is shown as in progress, so an unfamiliar one
  // never offers a button.
  const isClaimed = state === "claimed";
  // A total below 1 counts as no progress at all, which also avoids dividing by 0. The text stays
  // within its bounds: 7 of 5 reads "5/5", and -1 of 5 reads "0/5".
  const steps = progress && progress.total >= 1 ? progress : null;
  return (
    <NProgressRow
      title={title}
      subtitle={desc}
      caption={visibleLabel(reward)}
      captionTone={isClaimed ? "muted" : "accent"}
      progress={steps && steps.now / steps.total}
      progressText={steps && `${Math.min(Math.max(steps.now, 0), steps.total)}/${steps.total}`}
      trailing={
        state === "claimable" ? (
          <NActionButton
            label={texts.pick("领取", "領取", "Claim")}
            size="compact"
            onPressed={isBusy ? null : onClaim}
          />
        ) : isClaimed ? (
          <NBadge text={texts.pick("已领取", "已領取", "Claimed")} tone="neutral" />
        ) : (
          <NBadge text={texts.pick("进行中", "進行中", "In progress")} tone="accent" />
        )
      }
    />
  );
}

/**
 * Gives "2024-5-9", without leading zeros: it is only compared for equality and built into the
 * names of bookings, never sorted. Year and month belong to it because the 9th comes round every
 * month.
 */
function dayName({ year, month, today }: CheckinCalendar): string {
  return `${year}-${month}-${today}`;
}

/**
 * Adds what was won to the balance on show: 120 points with a reward of 10 and a milestone of 50
 * become 180. A reward of another kind, or none, adds 0. Like the two helpers below, it returns a
 * new hub and leaves the old one as it was.
 */
function withReward(hub: MemberHubState, { reward, milestone }: ClaimResult): MemberHubState {
  const { level } = hub;
  const add = (points: number, gain: MemberReward | null) => points + (gain?.kind === "points" ? gain.amount : 0);
  return { ...hub, level: { ...level, points: [reward, milestone].reduce(add, level.points) } };
}

/**
 * The set is copied before today is added, since the old hub still holds the original. Adding a
 * day that is already there changes nothing.
 */
function withToday(hub: MemberHubState): MemberHubState {
  const { calendar } = hub;
  return { ...hub, calendar: { ...calendar, signed: new Set(calendar.signed).add(calendar.today) } };
}

/**
 * Looks through all three lists, because the caller knows only the id and not where the task came
 * from. The other tasks are passed on as they are, and an unknown id changes none.
 */
function withClaimed(hub: MemberHubState, id: string): MemberHubState {
  const claimed = (tasks: readonly MemberTask[]) =>
    tasks.map((task) => (task.id === id ? { ...task, state: "claimed" } : task));
  const { newTasks, dailyTasks, growTasks } = hub;
  return { ...hub, newTasks: claimed(newTasks), dailyTasks: claimed(dailyTasks), growTasks: claimed(growTasks) };
}
