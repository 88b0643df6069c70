/*
 * Turns what can go wrong with the drive into a sentence in the person's language. An error goes
 * through `textFor`, which looks at its class first, then at the HTTP status and last at the
 * server's error code; what it doesn't recognise gets one general text. `nameProblem` builds on
 * this for prompts in which a name is typed. Cloud downloads report bare codes instead of
 * exceptions, so they have a table of their own that shares some of the texts.
 */
import { ApiException, NO_REPLY } from "../backend/api-exception.ts";
import type { NimbrelDriveLocalizations } from "../base/localizations.ts";
import { hasCode } from "../platform/platform-call-error.ts";
import { UploadException } from "./uploads/upload-exception.ts";

/** The file is encrypted with a key that only newer versions of the app can use. */
export class EncryptedDownloadUnsupported extends Error {
  override readonly name = "EncryptedDownloadUnsupported";
}

/** In Chinese and English. */
type Text = readonly [string, string];

/**
 * Texts with a constant of their own are chosen directly in `textFor` or shared by both tables.
 */
const signIn: Text = ["登录浏览器账号后就能用网盘", "Sign in to the browser account to use Drive"];
const noConnection: Text = ["网络不通，稍后再试", "No connection. Try again later"];
const unknown: Text = ["出错了，稍后再试", "Something went wrong. Try again later"];
const encrypted: Text = [
  "这个版本还不能打开加密的文件，请升级后再试",
  "This version can't open encrypted files yet. Please update and try again.",
];
const noSpace: Text = [
  "空间不够了。删掉一些文件并清空回收站后再传",
  "Not enough space. Delete some files and empty the trash, then try again.",
];
const deviceFull: Text = [
  "设备上的空间不够了，先腾出一些再试",
  "Not enough space on this device. Free some up, then try again.",
];
const notInTheCloud: Text = [
  "这个地址暂时不能云端下载，请用本机下载",
  "This link can't be downloaded in the cloud yet. Download it on this device instead.",
];

/**
 * Keyed by the `errorCode` of an `ApiException`. A code that is added here needs no change in
 * `textFor`.
 */
const byErrorCode: ReadonlyMap<string, Text> = new Map([
  ["name_conflict", ["这里已经有同名的了", "Something with this name already exists here"]],
  ["quota_exceeded", noSpace],
  ["file_too_large", ["文件太大了，单个文件不能超过上限", "This file is over the size limit"]],
  ["too_many_uploads", ["没传完的文件太多，先传完一些", "Too many unfinished uploads; finish some first"]],
  ["vault_locked", ["私密空间已上锁，请重新解锁", "The private space is locked. Unlock it again"]],
  ["vault_wrong_password", ["密码不对", "Wrong password"]],
  ["vault_throttled", ["错的次数太多，过 15 分钟再试", "Too many wrong tries. Wait 15 minutes"]],
  ["vault_bad_password", ["密码要 4 到 32 位", "The password must be 4 to 32 characters"]],
  ["vault_device_revoked", ["这台设备的解锁已失效，请用密码", "Unlock on this device has expired. Use your password"]],
  ["vault_reauth_invalid", ["账号验证已失效，请重新验证", "Account verification expired. Please verify again"]],
  ["vault_not_shareable", ["私密空间里的文件不能分享", "Files in the private space cannot be shared"]],
  ["offline_unsupported", notInTheCloud],
  [
    "offline_too_many",
    ["没下完的云端下载太多了，等一些下完再加", "Too many unfinished cloud downloads. Wait for some to finish."],
  ],
  [
    "vault_file_too_large",
    [
      "超过 5 GB 的文件不能移进或移出私密空间，请在私密空间里直接上传",
      "Files over 5 GB can't be moved into or out of the private space. Upload them inside it instead.",
    ],
  ],
  [
    "vault_key_unavailable",
    ["加密文件现在打不开，请联系客服", "This encrypted file can't be opened right now. Please contact support."],
  ],
  [
    "too_many_items",
    ["文件和文件夹太多了，先彻底删除一些", "Too many files and folders; permanently delete some first"],
  ],
  ["move_into_self", ["文件夹不能移到自己里面", "A folder cannot be moved into itself"]],
  ["share_not_found", ["分享码不对、已过期或已撤销", "This share code is wrong, expired or revoked"]],
  ["too_deep", ["文件夹层级太深了", "Folders are nested too deeply"]],
  ["not_found", ["它已经不在这里了", "It is no longer here"]],
]);

/** What to tell people of anything that went wrong with the drive. */
export function driveErrorMessage(texts: NimbrelDriveLocalizations, error: unknown): string {
  // A `Text` is a pair, spread into the two arguments of `pick` in the order Chinese, English.
  return texts.pick(...textFor(error));
}

/**
 * The order of the checks matters: the specific classes come before the test for `ApiException`,
 * which sends everything else to the general text.
 */
function textFor(error: unknown): Text {
  if (error instanceof EncryptedDownloadUnsupported) return encrypted;
  // Only a network failure of an upload is told apart; its other failures get the general text.
  if (error instanceof UploadException) return error.failure === "network" ? noConnection : unknown;
  // Picked files are copied before they are sent.
  if (hasCode(error, "noSpace")) return deviceFull;
  // From here on the error is an `ApiException`, so its status and codes can be read.
  if (!(error instanceof ApiException)) return unknown;
  // The status decides before the error code does: a 401 asks for a sign-in whatever code came
  // with it.
  if (error.httpStatus === 401) return signIn;
  if (error.code === NO_REPLY) return noConnection;
  // For example, "quota_exceeded" finds the text about missing space, while a code that isn't in
  // the table ends in the general text.
  return byErrorCode.get(error.errorCode ?? "") ?? unknown;
}

/** Gives something in the drive a name that was typed. Answers why it can't have that; null when it has. */
export async function nameProblem(
  texts: NimbrelDriveLocalizations,
  name: string,
  give: () => Promise<unknown>,
): Promise<string | null> {
  // Checked before `give` runs, so a name with a slash never leads to a request.
  if (name.includes("/")) return texts.pick("名称里不能有「/」", 'Names can\'t contain "/"');
  try {
    // `give` does the real work, such as creating or renaming. A null answer therefore means that
    // the change has already been made.
    await give();
    return null;
  } catch (error) {
    // The failure is returned as text instead of thrown, so a prompt can use this as its validator
    // and show the reason.
    return driveErrorMessage(texts, error);
  }
}

/**
 * These codes are separate from those in `byErrorCode`: lack of space is "quota" here and
 * "quota_exceeded" there, with the same text.
 */
const cloudDownloadErrors: ReadonlyMap<string, Text> = new Map([
  [
    "needs_login",
    ["这个地址要登录才能下，请用本机下载", "This link needs a sign-in. Download it on this device instead."],
  ],
  ["too_large", ["文件超过了云端下载的大小上限", "The file is over the cloud download size limit"]],
  ["quota", noSpace],
  [
    "unreachable",
    ["服务器取不到这个地址，可以改用本机下载", "The server can't reach this link. Try downloading on this device."],
  ],
  ["blocked", ["这个地址不允许云端下载", "This address isn't allowed for cloud download"]],
  ["unsupported", notInTheCloud],
]);

/** Why the server didn't get a file, by the code that it gives. */
export function cloudDownloadErrorText(texts: NimbrelDriveLocalizations, code: string | null): string {
  return texts.pick(...(cloudDownloadErrors.get(code ?? "") ?? unknown));
}
