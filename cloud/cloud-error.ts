/** Every refusal with its status and its texts: people see them where the app has none of its own. */
const refusals = {
  bad_request: [400, "The request can't be read", "请求有误"],
  unauthorized: [401, "Please sign in again", "请重新登录"],
  invalid_refresh_token: [401, "Please sign in again", "请重新登录"],
  not_found: [404, "That isn't there any more", "内容已不存在"],
  too_large: [413, "That is too large", "内容过大"],
  wrong_server: [421, "This server doesn't answer for that name", "请求了错误的服务器"],
  internal_error: [500, "Something went wrong. Please try again", "服务出错了, 请稍后重试"],

  invalid_credentials: [400, "Wrong username or password", "用户名或密码错误"],
  login_locked: [429, "Too many wrong passwords. Try again later", "密码错误次数过多, 请稍后再试"],
  method_disabled: [400, "This way to sign in isn't available", "暂不支持该登录方式"],
  invalid_code: [400, "The code is wrong or has expired", "验证码错误或已过期"],
  too_many_attempts: [400, "Too many wrong codes. Request a new one", "验证码错误次数过多, 请重新获取"],
  send_too_frequent: [429, "Please wait before you request another code", "验证码发送过于频繁, 请稍后再试"],
  weak_password: [400, "A password has 8 to 128 characters", "密码长度须为 8 到 128 个字符"],
  invalid_username: [
    400,
    "A username has 4 to 24 letters, digits or underscores and starts with a letter",
    "用户名须为 4 到 24 位字母、数字或下划线, 且以字母开头",
  ],
  username_taken: [409, "This username is taken", "用户名已被占用"],
  identity_taken: [409, "Another account uses this email or phone number", "该邮箱或手机号已被其他账号使用"],
  signup_too_frequent: [429, "Too many new accounts. Try again later", "注册过于频繁, 请稍后再试"],
  last_identity: [409, "This is the only way to sign in to the account", "这是该账号唯一的登录方式"],
  reauth_required: [400, "Please confirm that it is you", "请先验证身份"],
  underage: [409, "Only adults can confirm that", "仅限成年人确认"],

  bookmark_limit: [409, "There is no room for more bookmarks", "书签数量已达上限"],
  stale_version: [409, "There is a newer state already", "服务器上已有更新的内容"],
  version_conflict: [409, "Another device has changed that, too", "其他设备也修改了此内容"],

  already_checked_in: [409, "You have already checked in on that day", "这一天已经签到过了"],
  already_claimed: [409, "This reward has been claimed", "奖励已经领取过了"],
  task_not_done: [409, "This task isn't done yet", "任务还没有完成"],
  no_attempts: [409, "No make-up check-ins left this month", "本月补签次数用完了"],
  insufficient_points: [409, "You don't have enough points", "积分不足"],
  price_changed: [409, "The price has changed. Please look again", "价格已更新, 请重新确认"],
  limit_reached: [409, "You can't have this again before next month", "本月兑换次数用完了"],
  sold_out: [409, "Sold out for today", "今天兑完了"],
  not_eligible: [400, "This code isn't for you", "不符合条件"],
  idempotency_mismatch: [409, "This request has already done something else", "请求冲突, 请稍后重试"],

  link_expired: [403, "This link has expired", "链接已失效"],
  name_conflict: [409, "Something with this name already exists here", "这里已经有同名的了"],
  quota_exceeded: [409, "The drive has no room for that", "网盘空间不足"],
  file_too_large: [413, "This file is over the size limit", "文件超过大小上限"],
  too_many_uploads: [429, "Too many unfinished uploads", "未传完的文件太多"],
  too_many_items: [409, "Too many files and folders", "文件和文件夹太多"],
  too_deep: [409, "Folders are nested too deeply", "文件夹层级太深"],
  move_into_self: [409, "A folder can't be moved into itself", "文件夹不能移到自己里面"],
  upload_incomplete: [409, "Parts of the file are missing", "文件还没有传完"],
  upload_expired: [410, "This upload has expired", "上传已过期"],
  size_mismatch: [409, "That isn't the announced size", "文件大小不符"],
  vault_locked: [403, "The private space is locked", "私密空间已上锁"],
  vault_wrong_password: [403, "Wrong password", "密码不对"],
  vault_throttled: [429, "Too many wrong tries. Wait 15 minutes", "错的次数太多, 过 15 分钟再试"],
  vault_bad_password: [400, "The password must be 4 to 32 characters", "密码要 4 到 32 位"],
  vault_device_revoked: [403, "Unlock on this device has expired", "这台设备的解锁已失效"],
  vault_not_shareable: [403, "Files in the private space can't be shared", "私密空间里的文件不能分享"],
  vault_file_too_large: [
    409,
    "This file is too large to enter or leave the private space",
    "文件太大, 不能移进或移出私密空间",
  ],
  share_not_found: [404, "This share code is wrong, expired or revoked", "分享码不对、已过期或已撤销"],
  offline_unsupported: [400, "This link can't be downloaded in the cloud", "这个地址不能云端下载"],
  offline_too_many: [429, "Too many unfinished cloud downloads", "没下完的云端下载太多"],
} as const satisfies Record<string, readonly [status: number, english: string, chinese: string]>;

/**
 * These are the keys of the table above, so a misspelt code in `new CloudError(...)` doesn't
 * compile, and a new refusal needs no more than a new row there. `satisfies` checks the shape of
 * each row without widening the keys to `string`.
 */
export type RefusalCode = keyof typeof refusals;

/** Refuses a request. `details` stand beside the error in the reply. */
export class CloudError extends Error {
  /**
   * Without it `String(error)` would give "Error: not_found" instead of "CloudError: not_found".
   */
  override readonly name = "CloudError";
  /**
   * Goes to the client as it is. It alone tells some refusals apart: `unauthorized` and
   * `invalid_refresh_token` have the same status and the same texts.
   */
  readonly code: RefusalCode;
  /**
   * Taken from the table, so whoever answers the request can set the reply's status without
   * looking up the code.
   */
  readonly status: number;
  /**
   * Spread over the top level of the body, after `error` and `request_id`. A detail with one of
   * these two names would therefore replace that part of the reply.
   */
  readonly details: Readonly<Record<string, unknown>>;

  constructor(code: RefusalCode, details: Readonly<Record<string, unknown>> = {}) {
    // The message is the code and not one of the texts, because the language is known only when
    // the request is answered, in `toJson`.
    super(code);
    this.code = code;
    // The first column of the row: `login_locked` gives 429, `stale_version` gives 409.
    this.status = refusals[code][0];
    this.details = details;
  }

  /** The reply's body in the language that the request asks for. */
  toJson(acceptLanguage: string, requestId: string): Record<string, unknown> {
    const [status, english, chinese] = refusals[this.code];
    // Only the beginning of the header counts. "zh", "zh-CN" and "ZH-Hans;q=0.9" get Chinese; "en,
    // zh;q=0.9" gets English although it mentions Chinese, and so does an empty header. The `\b`
    // keeps longer words such as "zho" from matching.
    const message = /^zh\b/i.test(acceptLanguage) ? chinese : english;
    // `retryable` follows from the status alone. In the table only `internal_error` reaches 500,
    // so it is the one refusal that says true. The 429 ones say false, even where their text asks
    // people to try again later: the same request sent again at once would meet the same refusal.
    return {
      error: { code: this.code, message, retryable: status >= 500 },
      request_id: requestId,
      ...this.details,
    };
  }
}
