import type { NimbrelDriveLocalizations } from "../../base/localizations.ts";

export const LONGEST_VAULT_PASSWORD = 32;

/** What is wrong with a new password for the private space; null when it can be taken. */
export function newPasswordProblem(texts: NimbrelDriveLocalizations, password: string, again: string): string | null {
  if (password.length < 4 || password.length > LONGEST_VAULT_PASSWORD) {
    return texts.pick("密码要 4 到 32 位", "The password must be 4 to 32 characters");
  }
  return password === again ? null : texts.pick("两次输入的密码不一样", "The two passwords do not match");
}
