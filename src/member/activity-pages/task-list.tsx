/*
 * Shows tasks as rows with progress, reward and a claim button, and builds the invite and AI
 * sections from them. TaskList draws whatever tasks it is given; tasksOf gathers those of one
 * feature from the hub's three lists. Claiming goes to the center, and a row keeps no state of its
 * own: what it shows comes from the task it is handed.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { NHue } from "../../brand/brand-palette.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NBadge } from "../../kit/content/rows/badges.tsx";
import { NIconTile } from "../../kit/content/rows/icon-tile.tsx";
import { NInfoRow } from "../../kit/content/rows/info-row.tsx";
import { NListGroup } from "../../kit/content/rows/list-group.tsx";
import { NProgressRow } from "../../kit/content/rows/progress-row.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier } from "../../toolkit/use-value.ts";
import { visibleLabel } from "../rewards.ts";
import type { ActivityCenter } from "./activity-center.ts";
import type { ActivityParts } from "./activity-parts.ts";
import { type Hub, sentencesOf, type Task } from "./bridge-methods.ts";
import { HeldGroup, NoteCard } from "./held-card.tsx";
import { SmallPrint } from "./small-print.tsx";

interface TaskListProps {
  readonly center: ActivityCenter;
  readonly title: string | null;
  readonly tasks: readonly Task[];
}

export function TaskList({ center, title, tasks }: TaskListProps) {
  // Keeps a title from standing over an empty group, so callers needn't check.
  if (tasks.length === 0) return null;
  return (
    <NListGroup title={title}>
      {tasks.map((task) => (
        <TaskRow key={task.id} center={center} task={task} />
      ))}
    </NListGroup>
  );
}

const looks: Readonly<Record<string, readonly [Glyph, NHue]>> = {
  search: [glyphs.search, "blue"],
  drive: [glyphs.cloud, "blue"],
  player: [glyphs.play, "purple"],
  account: [glyphs.mail, "purple"],
  invite: [glyphs.userPlus, "cyan"],
  ai: [glyphs.stars, "cyan"],
};

function TaskRow({ center, task }: { center: ActivityCenter; task: Task }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { id, title, desc, reward, feature, state, progress } = task;
  // Own keys only, as a feature can be any string: one like "constructor", or one unknown here,
  // gets the pink star.
  const [icon, hue] = Object.hasOwn(looks, feature) ? looks[feature]! : [glyphs.star, "pink" as const];
  const isClaimed = state === "claimed";
  // Progress says nothing where a task has only one step.
  const steps = progress && progress.total > 1 && state === "todo" ? progress : null;
  // The caption goes once the reward is claimed, when the badge says so, and for tasks without a
  // reward.
  const showsReward = !isClaimed && reward.kind !== "none";
  // A null `steps` passes through both progress expressions as null. The text is held within
  // bounds: 7 of 5 reads "5/5", and -1 of 5 reads "0/5".
  return (
    <NProgressRow
      leading={<NIconTile icon={icon} hue={hue} />}
      title={title}
      subtitle={desc}
      caption={showsReward ? visibleLabel(reward) : null}
      progress={steps && steps.now / steps.total}
      progressText={steps && `${Math.min(Math.max(steps.now, 0), steps.total)}/${steps.total}`}
      trailing={
        state === "claimable" ? (
          <NActionButton
            label={texts.pick("领取", "領取", "Claim")}
            size="compact"
            onPressed={() => center.claim(id)}
          />
        ) : (
          isClaimed && <NBadge text={texts.pick("已领取", "已領取", "Claimed")} tone="neutral" />
        )
      }
    />
  );
}

/** How inviting works. The code itself is for the app's own page. */
export function InviteSection({ center }: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Rendered inside Loaded, so the hub has a value.
  const hub = useNotifier(center.hub).value!;
  return (
    <>
      <HeldGroup>
        <NListGroup>
          <NInfoRow
            icon={glyphs.userPlus}
            hue="cyan"
            title={texts.pick("你的邀请码", "你的邀請碼", "Your invite code")}
            subtitle={texts.pick("菜单 → 我的 → 邀请好友", "選單 → 我的 → 邀請好友", "Menu → Me → Invite friends")}
          />
        </NListGroup>
      </HeldGroup>
      <TaskList center={center} title={texts.pick("任务", "任務", "Tasks")} tasks={tasksOf(hub, "invite")} />
      <SmallPrint sentences={sentencesOf(hub.rules, "invite")} />
    </>
  );
}

export function AiSection({ center }: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  const tasks = tasksOf(useNotifier(center.hub).value!, "ai");
  // The hub hides its row in this case, but the address can still lead here.
  if (tasks.length === 0) return <NoteCard text={texts.pick("暂无任务", "暫無任務", "No tasks yet")} />;
  return (
    <HeldGroup>
      <TaskList center={center} title={null} tasks={tasks} />
    </HeldGroup>
  );
}

/**
 * A new array in a fixed order: new, daily, grow. A feature without tasks gives an empty one, by
 * which HubSection drops the AI row and AiSection shows its note.
 */
export function tasksOf({ tasks }: Hub, feature: string): Task[] {
  return [...tasks.new, ...tasks.daily, ...tasks.grow].filter((task) => task.feature === feature);
}
