/*
 * Keeps wordings that account screens share in one table, each in three languages, and lets a
 * screen fetch one by its key. `accountText` looks up the entry and hands its three texts to the
 * localizations' `pick`, which returns the one to show. The keys double as a type, so a misspelt
 * key fails to compile.
 */
import type { NimbrelPagesLocalizations } from "../base/localizations.ts";

/**
 * The order must match the parameters of `pick`, since the tuple is spread into them. All three
 * are plain strings, so the compiler can't notice two languages that were swapped.
 */
type Text = readonly [simplified: string, traditional: string, english: string];

/** What several screens of the account say. */
const texts = {
  account: ["账号", "帳號", "Account"],
  username: ["用户名", "使用者名稱", "Username"],
  usernameRule: [
    "4–24 个字母、数字或下划线, 以字母开头",
    "4–24 個字母、數字或底線, 以字母開頭",
    "4–24 letters, digits or underscores, starting with a letter",
  ],
  password: ["密码", "密碼", "Password"],
  passwordRule: ["8–128 个字符", "8–128 個字元", "8–128 characters"],
  newPassword: ["新密码", "新密碼", "New password"],
  currentPassword: ["当前密码", "目前的密碼", "Current password"],
  setPassword: ["设置密码", "設定密碼", "Set password"],
  changePassword: ["修改密码", "修改密碼", "Change password"],
  save: ["保存", "儲存", "Save"],
  currentPasswordWrong: ["当前密码不正确", "目前的密碼不正確", "The current password is incorrect"],
  enterPassword: ["请输入密码", "請輸入密碼", "Enter your password"],
  enterCode: ["请输入验证码", "請輸入驗證碼", "Enter the code"],
  code: ["验证码", "驗證碼", "Code"],
  emailOrPhone: ["邮箱或手机号", "信箱或手機號碼", "Email or phone number"],
  countryCodeRule: [
    "手机号需要带国家或地区代码, 例如 +14155550100",
    "手機號碼需要帶國家或地區代碼, 例如 +14155550100",
    "Include the country code for phone numbers, e.g. +14155550100",
  ],
  accountCreated: ["账号已创建并登录", "帳號已建立並登入", "Account created and signed in"],
  tapToRetry: ["点击重试", "點選重試", "Tap to retry"],
  copy: ["复制", "複製", "Copy"],
  copied: ["已复制", "已複製", "Copied"],
  show: ["显示", "顯示", "Show"],
  remove: ["移除", "移除", "Remove"],
  profile: ["个人资料", "個人資料", "Profile"],
  nickname: ["昵称", "暱稱", "Nickname"],
  birthday: ["出生日期", "出生日期", "Date of birth"],
  notSet: ["未设置", "未設定", "Not set"],
  security: ["账号与安全", "賬號與安全", "Account & security"],
  switchAccount: ["切换账号", "切換賬號", "Switch account"],
  devices: ["登录设备", "登入裝置", "Signed-in devices"],
  signOut: ["退出登录", "退出登入", "Sign out"],
  deleteAccount: ["注销账号", "註銷帳號", "Delete account"],
  lastWayToSignIn: [
    "这是账号唯一的登录方式, 不能解绑",
    "這是帳號唯一的登入方式, 無法解除綁定",
    "This is the account's only way to sign in, so it can't be unlinked",
  ],
  otherDevicesSignOut: [
    "这个账号会在其他设备上退出登录。",
    "這個帳號會在其他裝置上退出登入。",
    "This account will be signed out on your other devices.",
  ],
} satisfies Readonly<Record<string, Text>>;

/**
 * Follows the table by itself: a new entry is accepted as a name at once. This works because
 * `satisfies` checks the entries but keeps their exact keys; a `Record<string, Text>` annotation
 * would widen this type to `string`.
 */
export type AccountText = keyof typeof texts;

export function accountText(localizations: NimbrelPagesLocalizations, name: AccountText): string {
  const text: Text = texts[name];
  // For "save" this becomes `pick("保存", "儲存", "Save")`. The fixed length of `Text` is what lets
  // the compiler accept the spread.
  return localizations.pick(...text);
}
