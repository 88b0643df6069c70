/** How the server names the ways to an account; "sms" is a phone number. */
export type LoginChannel = "username" | "email" | "sms";

/** What kind of name somebody has typed to sign in with a password. */
export function classifySignInTarget(target: string): LoginChannel {
  if (target.includes("@")) return "email";
  return isValidUsername(target) ? "username" : "sms";
}

/** Where a code goes that is sent to this address. */
export function codeChannelFor(target: string): "email" | "sms" {
  return target.includes("@") ? "email" : "sms";
}

export function isValidUsername(text: string): boolean {
  return /^[A-Za-z][A-Za-z0-9_]{3,23}$/.test(text);
}

/** Phone numbers need their country code; spaces, hyphens and parentheses don't count. */
export function isValidEmailOrPhone(text: string): boolean {
  return /^[^@\s]+@[^@\s]+$/.test(text) || /^\+[1-9][0-9]{6,14}$/.test(withoutSeparators(text));
}

/** An address with most of it hidden: "m***@mail.example", "+49*****4567". */
export function maskTarget(target: string): string {
  const at = target.indexOf("@");
  if (at > 0) return `${[...target][0]}***${target.slice(at)}`;
  const characters = [...withoutSeparators(target)];
  if (characters.length < 8) return characters.join("");
  return characters.slice(0, 3).join("") + "*".repeat(characters.length - 7) + characters.slice(-4).join("");
}

function withoutSeparators(text: string): string {
  return text.replace(/[ ()-]/g, "");
}
