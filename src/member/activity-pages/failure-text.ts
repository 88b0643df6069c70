/*
 * Turns an error from a check-in or a task into a sentence in the reader's language. Doubtful
 * bridge errors come first, then the error's code is looked up in a table of texts, and whatever
 * the table doesn't know ends in a general request to try again.
 */
import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import { BridgeError } from "./bridge-client.ts";

type Text = readonly [simplified: string, traditional: string, english: string];

/**
 * Shared by two codes: a timeout reads like a lost connection.
 */
const network: Text = ["网络连接失败, 请检查网络", "網路連線失敗, 請檢查網路", "Network error. Check your connection"];

const reasons: Readonly<Record<string, Text>> = {
  network,
  timeout: network,
  unauthenticated: ["请先登录", "請先登入", "Sign in first"],
  rate_limited: ["请求太多, 请稍后再试", "請求太多, 請稍後再試", "Too many requests. Try again later"],
  insufficient_points: ["积分不足", "積分不足", "Not enough points"],
  no_attempts: ["本月补签次数用完了", "本月補籤次數用完了", "No make-up check-ins left this month"],
  already_checked_in: ["已经签到过了", "已經簽到過了", "You have already checked in"],
  already_claimed: ["奖励已经领取过了", "獎勵已經領取過了", "The reward was already claimed"],
  not_eligible: ["不符合条件", "不符合條件", "Not eligible"],
  limit_reached: ["已达兑换上限", "已達兌換上限", "Limit reached"],
  sold_out: ["今天兑完了", "今天兌完了", "Sold out today"],
  gone: ["已经不再提供", "已經不再提供", "No longer offered"],
};

/** Why the app has refused something; null where the code says nothing to a person. */
export function reasonText(texts: NimbrelPagesLocalizations, code: string): string | null {
  // Own keys only, so a code such as "constructor" gives null, not something inherited from
  // Object.
  return Object.hasOwn(reasons, code) ? texts.pick(...reasons[code]!) : null;
}

/** For a check-in or a task that went wrong. */
export function failureText(texts: NimbrelPagesLocalizations, error: unknown): string {
  // Has to come before the lookup: a doubtful error whose code is in the table would otherwise be
  // told as a certain failure.
  if (error instanceof BridgeError && error.isDoubtful) {
    return texts.pick(
      "还不知道结果。请重试, 不会重复计算",
      "還不知道結果。請重試, 不會重複計算",
      "We don't know yet if it worked. Try again: it counts only once",
    );
  }
  const reason = error instanceof BridgeError ? reasonText(texts, error.code) : null;
  return reason ?? texts.pick("操作失败, 请重试", "操作失敗, 請重試", "That didn't work. Try again");
}
