/*
 * Turns failed account calls into one sentence in the reader's language. `authErrorMessage` goes
 * from the most specific source to the least: the server's error word, the retryable flag, two
 * codes whose text carries a number from the reply, the table of codes, the server's own message,
 * and last the network text. `actionErrorText` and `loadErrorText` accept any thrown value and
 * differ only in what they say of errors that aren't an `ApiException`. `resendDelayFromError`
 * reads the same reply for a waiting time instead of a text.
 */
import { ApiException, UNEXPECTED_REPLY } from "../backend/api-exception.ts";
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";

/** In simplified Chinese, traditional Chinese and English. */
type Text = readonly [string, string, string];

/**
 * Texts used in more than one place have a name, so that their wording can't drift apart. Each is
 * spread into `texts.pick`, so the order of the three languages matters.
 */
const network: Text = ["网络连接失败, 请检查网络", "網路連線失敗, 請檢查網路", "Network error. Check your connection"];
const invalidCode: Text = ["验证码错误或已过期", "驗證碼錯誤或已過期", "The code is invalid or has expired"];
const tooManyCodes: Text = [
  "验证码发送太频繁, 请稍后再试",
  "驗證碼傳送太頻繁, 請稍後再試",
  "Codes are being sent too often, try again later",
];
const passwordLength: Text = ["密码需要 8–128 个字符", "密碼需要 8–128 個字元", "8–128 characters"];
const wrongPassword: Text = ["用户名或密码错误", "使用者名稱或密碼錯誤", "Wrong username or password"];
const sessionExpired: Text = [
  "登录已过期, 请重新登录",
  "登入已過期, 請重新登入",
  "Your session expired. Please sign in again",
];
const noMail: Text = [
  "邮件服务暂时不可用, 请稍后再试",
  "郵件服務暫時無法使用, 請稍後再試",
  "Email service is unavailable, try again later",
];

/** By the server's word for the error: these count before everything else. */
const byErrorCode: Readonly<Record<string, Text>> = {
  invalid_code: invalidCode,
  too_many_attempts: [
    "验证码错误次数过多, 请重新获取",
    "驗證碼錯誤次數過多, 請重新取得",
    "Too many wrong codes. Request a new one",
  ],
  send_too_frequent: tooManyCodes,
  rate_limited: tooManyCodes,
  method_disabled: [
    "你所在的地区暂不支持这种登录方式",
    "你所在的地區暫不支援這種登入方式",
    "This sign-in method is not available in your region",
  ],
  invalid_credentials: wrongPassword,
  login_locked: [
    "密码错误次数过多, 请稍后再试或用验证码登录",
    "密碼錯誤次數過多, 請稍後再試或用驗證碼登入",
    "Too many wrong passwords. Try again later or sign in with a code",
  ],
  weak_password: passwordLength,
  identity_taken: [
    "这个邮箱或手机号已被其他账号使用",
    "這個信箱或手機號碼已被其他帳號使用",
    "This email or phone number is used by another account",
  ],
  username_taken: ["这个用户名已被使用", "這個使用者名稱已被使用", "This username is taken"],
  invalid_username: [
    "4–24 个字母、数字或下划线, 以字母开头",
    "4–24 個字母、數字或底線, 以字母開頭",
    "4–24 letters, digits or underscores, starting with a letter",
  ],
  signup_too_frequent: ["注册太频繁, 请稍后再试。", "註冊太頻繁, 請稍後再試。", "Too many sign-ups. Try again later."],
  last_identity: [
    "这是账号唯一的登录方式, 不能解绑",
    "這是帳號唯一的登入方式, 無法解除綁定",
    "This is the account's only way to sign in, so it can't be unlinked",
  ],
  reauth_required: ["请先验证身份", "請先驗證身分", "Please confirm it's you first"],
  unauthorized: sessionExpired,
  invalid_refresh_token: sessionExpired,
};

/**
 * Consulted only when the error word is unknown and the error isn't retryable. 40101 and 42902 are
 * missing here because `authErrorMessage` handles them itself, with details from the reply.
 */
const byCode: Readonly<Record<number, Text>> = {
  40004: ["请输入有效的邮箱地址", "請輸入有效的信箱地址", "Enter a valid email address"],
  40005: passwordLength,
  40016: ["验证码无效或账号不可用", "驗證碼無效或帳號無法使用", "The code is invalid or the account is unavailable"],
  40103: sessionExpired,
  40104: sessionExpired,
  40106: ["你的账号已在其他设备登录", "你的帳號已在其他裝置登入", "You signed in on another device"],
  40107: ["这个账号已被停用", "這個帳號已被停用", "This account has been disabled"],
  40109: ["当前密码不正确", "目前的密碼不正確", "The current password is incorrect"],
  40116: invalidCode,
  40931: ["这个邮箱已绑定其他账号", "這個信箱已綁定其他帳號", "This email is already linked to another account"],
  40932: ["这个账号没有绑定邮箱", "這個帳號沒有綁定信箱", "No email is linked to this account"],
  42903: tooManyCodes,
  [-3]: [
    "账号已切换, 操作没有执行, 请重试",
    "帳號已切換, 操作沒有執行, 請重試",
    "The account changed, so that action was not performed. Please try again",
  ],
  [-1]: network,
  50202: noMail,
  50310: noMail,
  50311: noMail,
  50312: noMail,
  50401: noMail,
};

/** What to tell people of a failed call for their account. */
export function authErrorMessage(texts: NimbrelPagesLocalizations, error: ApiException): string {
  const { code, errorCode, message, retryable } = error;
  // `errorCode` is compared with the table's own keys only: a word such as "constructor" would
  // otherwise find an inherited function, and spreading that into `pick` would throw.
  const known = errorCode !== null && Object.hasOwn(byErrorCode, errorCode) ? byErrorCode[errorCode] : null;
  if (known) return texts.pick(...known);
  // Comes before the numeric codes, so a retryable error with code 50202 and no known word gets
  // the network text, not the one about mail.
  if (retryable) return networkErrorText(texts);
  if (code === 40101) return attemptsText(texts, detailsOf(error).remainingAttempts);
  if (code === 42902) return lockedText(texts, detailsOf(error).retryAfterSeconds);
  if (byCode[code]) return texts.pick(...byCode[code]);
  return isServersWord(error) && message !== "" ? message : networkErrorText(texts);
}

/** Whether the message is the server's text for people, not the HTTP status or a remark on a broken reply. */
function isServersWord({ code, httpStatus, body }: ApiException): boolean {
  // A code equal to the HTTP status counts only if there was a body: 500 with status 500 and a
  // null body is no text for people, while 40010 with status 400 is, body or not.
  return code !== UNEXPECTED_REPLY && (code !== httpStatus || body !== null);
}

/** What to tell people of a failed action. An error that doesn't come from the server counts as one of the network. */
export function actionErrorText(texts: NimbrelPagesLocalizations, error: unknown): string {
  return error instanceof ApiException ? authErrorMessage(texts, error) : networkErrorText(texts);
}

/** What a page shows in place of its content when that couldn't be loaded. */
export function loadErrorText(texts: NimbrelPagesLocalizations, error: unknown): string {
  return error instanceof ApiException
    ? authErrorMessage(texts, error)
    : texts.pick("加载失败", "載入失敗", "Couldn't load");
}

export function networkErrorText(texts: NimbrelPagesLocalizations): string {
  return texts.pick(...network);
}

/** How many seconds to wait after a refused request for a code; null for other errors. */
export function resendDelayFromError(error: ApiException): number | null {
  // Either sign is enough, the number or the word, since a reply may carry just one that is known
  // here.
  if (error.code !== 42903 && error.errorCode !== "send_too_frequent") return null;
  const seconds = detailsOf(error).retryAfterSeconds;
  // Only a bigint of at least 1 is taken from the reply. Zero, a negative, a missing value or
  // another type gives 60 seconds, so the caller gets a positive wait in each of these cases.
  return typeof seconds === "bigint" && seconds >= 1n ? Number(seconds) : 60;
}

/**
 * A body without members gives an empty object, so that callers read undefined for a detail and
 * use their defaults instead of failing.
 */
function detailsOf({ body }: ApiException): JsonMembers {
  return membersOf(body) ?? {};
}

function attemptsText(texts: NimbrelPagesLocalizations, left: unknown): string {
  const wrong = texts.pick(...wrongPassword);
  // Without a usable count the plain text has to do. With 1n the English reads "Wrong username or
  // password. 1 attempt left", with 3n "3 attempts left".
  if (typeof left !== "bigint") return wrong;
  const attempts = `${left} ${left === 1n ? "attempt" : "attempts"}`;
  return texts.pick(`${wrong}, 还可以试 ${left} 次`, `${wrong}, 還可以試 ${left} 次`, `${wrong}. ${attempts} left`);
}

function lockedText(texts: NimbrelPagesLocalizations, seconds: unknown): string {
  // Rounds up, so that nobody is told to come back too early: 61 seconds become 2 minutes. Without
  // a bigint from the reply it says 15.
  const minutes = typeof seconds === "bigint" ? Math.ceil(Number(seconds) / 60) : 15;
  return texts.pick(
    `登录已锁定, 请 ${minutes} 分钟后再试`,
    `登入已鎖定, 請 ${minutes} 分鐘後再試`,
    `Sign-in locked. Try again in ${minutes} min`,
  );
}
