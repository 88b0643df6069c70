import { authErrorMessage, networkErrorText } from "../account/account-error-texts.ts";
import { ApiException, NO_REPLY } from "../backend/api-exception.ts";
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";

/** In simplified Chinese, traditional Chinese and English. */
type Text = readonly [string, string, string];

const invalidCode: Text = ["邀请码不正确", "邀請碼不正確", "Invalid invite code"];

/** By the server's word for the error: these count before the account's texts. */
const byErrorCode: Readonly<Record<string, Text>> = {
  insufficient_points: ["积分不足", "積分不足", "Not enough points"],
  no_attempts: ["本月补签次数用完了", "本月補籤次數用完了", "No make-up check-ins left this month"],
  already_checked_in: ["今天已经签到过了", "今天已經簽到過了", "You have already checked in today"],
  already_claimed: ["奖励已经领取过了", "獎勵已經領取過了", "The reward was already claimed"],
  task_not_done: ["任务还没有完成, 暂不能领取", "任務還沒有完成, 暫不能領取", "Finish the task before claiming"],
  not_eligible: ["不符合条件", "不符合條件", "Not eligible"],
  price_changed: [
    "商品信息已更新, 请重新确认",
    "商品資訊已更新, 請重新確認",
    "This item has changed, please confirm again",
  ],
  limit_reached: ["已达兑换上限", "已達兌換上限", "Limit reached"],
  sold_out: ["今天兑完了", "今天兌完了", "Sold out today"],
  invalid_code: invalidCode,
  user_deleted: invalidCode,
  idempotency_mismatch: ["请求冲突, 请稍后重试", "請求衝突, 請稍後重試", "Request conflict, please try again later"],
};

/** What to tell members of a call that the server has refused. */
export function rewardErrorText(texts: NimbrelPagesLocalizations, error: ApiException): string {
  const { code, errorCode, httpStatus } = error;
  if (errorCode !== null && Object.hasOwn(byErrorCode, errorCode)) return texts.pick(...byErrorCode[errorCode]!);
  if (httpStatus === 404 && code !== NO_REPLY) {
    return texts.pick("内容不存在或已下架", "內容不存在或已下架", "Not found or no longer available");
  }
  return authErrorMessage(texts, error);
}

/** What to tell members of a failed action. An error that doesn't come from the server counts as one of the network. */
export function rewardActionErrorText(texts: NimbrelPagesLocalizations, error: unknown): string {
  return error instanceof ApiException ? rewardErrorText(texts, error) : networkErrorText(texts);
}

/** For a page or a list that can't be read. */
export function loadErrorText(texts: NimbrelPagesLocalizations, error: unknown): string {
  if (error instanceof ApiException) return rewardErrorText(texts, error);
  return texts.pick("加载失败", "載入失敗", "Couldn't load");
}
