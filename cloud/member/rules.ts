/*
 * Writes the rules for check-ins, tasks, exchanges and invitations as four lists of sentences,
 * each in the language of the request. The amounts come from the limits passed in, so a cloud with
 * other limits also shows other numbers.
 */
import type { CloudRequest } from "../cloud-request.node.ts";
import type { memberLimits } from "./member-limits.ts";

/** What members should know before they begin, with the numbers that really hold. */
export function rulesFor(request: CloudRequest, limits: typeof memberLimits): Record<string, string[]> {
  // With `dayPoints` at 10, the first sentence says that each day brings 10 points.
  const { dayPoints, makeupPrice, makeupsAMonth, weekPoints, halfMonthPoints, fullMonthPoints } = limits;
  const { friendPoints, rewardedFriends } = limits;
  return {
    checkin: [
      request.pick(`每天签到得 ${dayPoints} 积分。`, `Each day on which you check in brings ${dayPoints} points.`),
      request.pick(
        `一个月签到满 7 天另得 ${weekPoints} 积分, 满 15 天 ${halfMonthPoints}, 全勤 ${fullMonthPoints}。`,
        `7 days in a month bring ${weekPoints} more, 15 days ${halfMonthPoints}, the full month ${fullMonthPoints}.`,
      ),
      request.pick(
        `本月漏签的日子可以补签, 每次 ${makeupPrice} 积分, 每月 ${makeupsAMonth} 次。`,
        `A missed day of this month can be made up for ${makeupPrice} points, ${makeupsAMonth} times a month.`,
      ),
    ],
    tasks: [
      request.pick(
        "每日任务每天重新开始, 当天没有领取的奖励会失效。",
        "Daily tasks begin anew each day. A reward that you haven't claimed by then is lost.",
      ),
      request.pick("其他任务只能完成一次。", "All other tasks can be done once."),
    ],
    welfare: [
      request.pick("兑换后立即生效, 不能退回。", "What you exchange works at once and can't be returned."),
      request.pick(
        "已经在用的会顺延, 不会被覆盖。",
        "Days are added to those that you still have, so nothing is lost.",
      ),
      request.pick("积分不会过期。", "Points don't expire."),
    ],
    invite: [
      request.pick(
        `好友填写你的邀请码并签到一次后, 你们各得 ${friendPoints} 积分。`,
        `Once a friend has entered your code and checked in, you both get ${friendPoints} points.`,
      ),
      request.pick(
        `你最多可以从 ${rewardedFriends} 位好友那里得到积分。`,
        `You can earn points for up to ${rewardedFriends} friends.`,
      ),
      request.pick(
        "每个账号和每台设备只能填写一次邀请码。",
        "Each account and each device can enter a code only once.",
      ),
    ],
  };
}
