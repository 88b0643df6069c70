import { unexpectedReply } from "../backend/api-exception.ts";
import type { BackendClient } from "../backend/backend-client.ts";
import { expectObject } from "../backend/reply.ts";
import { parseIsoDate } from "../formats/dates.ts";
import type { JsonMembers } from "../formats/json.ts";
import { encodeUriComponent } from "../formats/uri.ts";
import { type ReauthProof, reauthJson } from "./reauth-proof.ts";
import { codeChannelFor, maskTarget } from "./sign-in-targets.ts";

export type IdentityKind = "email" | "phone";

/** What a code is for that goes to a signed-in person: a new address, a change or the deletion. */
export type CodePurpose = "bind" | "reauth" | "delete";

/** The ways to an account. Texts are "" when there is none. */
export interface AccountSecurityProfile {
  readonly email: string;
  readonly phone: string;
  readonly hasPassword: boolean;
  readonly username: string;
}

export interface CodeTicket {
  readonly expiresInSeconds: number;
  readonly resendAfterSeconds: number;
  /** Where the code has gone, as it may be shown. */
  readonly target: string;
}

/** A place where the account is signed in. */
export interface SignedInDevice {
  readonly id: string;
  readonly platform: string;
  readonly name: string;
  /** Milliseconds since 1970. */
  readonly lastSeenAt: number;
  /** Whether it is this one. */
  readonly current: boolean;
}

/** The calls that protect a signed-in account, and the way back to one whose password is forgotten. */
export class AccountProfileApi {
  readonly #client: BackendClient;

  constructor(client: BackendClient) {
    this.#client = client;
  }

  async fetchSecurityProfile(): Promise<AccountSecurityProfile> {
    return securityProfileOf(await this.#client.get("/api/v1/account/me"));
  }

  async setDisplayName(name: string): Promise<void> {
    await this.#client.patch({ display_name: name });
  }

  async changePassword(newPassword: string, currentPassword: string): Promise<void> {
    const body = { current_password: currentPassword, new_password: newPassword };
    await this.#client.put("/api/v1/account/password", body);
  }

  /** Gives an account its first password. */
  async setPassword(newPassword: string, proof: ReauthProof): Promise<void> {
    await this.#client.put("/api/v1/account/password", { new_password: newPassword, reauth: reauthJson(proof) });
  }

  async resetPassword(code: string, newPassword: string, target: string): Promise<void> {
    const body = { channel: codeChannelFor(target), target, code, new_password: newPassword };
    await this.#client.post("/api/v1/account/password/reset", { auth: false, body });
  }

  requestAccountCode(purpose: CodePurpose, target: string): Promise<CodeTicket> {
    return this.#requestCode(purpose, target, true);
  }

  /** The ticket has the whole address: the person has typed it a moment ago, so there is nothing to hide. */
  async requestResetCode(target: string): Promise<CodeTicket> {
    return { ...(await this.#requestCode("reset", target, false)), target };
  }

  async #requestCode(purpose: CodePurpose | "reset", target: string, auth: boolean): Promise<CodeTicket> {
    const body = { channel: codeChannelFor(target), target, purpose };
    const reply = expectObject(await this.#client.post("/api/v1/account/codes", { auth, body }));
    return {
      expiresInSeconds: secondsOf(reply.expires_in_seconds) ?? 300,
      resendAfterSeconds: secondsOf(reply.resend_after_seconds) ?? 60,
      target: maskTarget(target),
    };
  }

  /** Links an address, in place of a linked one of the same kind. `code` was sent to the new address. */
  async linkIdentity(code: string, proof: ReauthProof, target: string): Promise<AccountSecurityProfile> {
    const body = { channel: codeChannelFor(target), target, code, reauth: reauthJson(proof) };
    return securityProfileOf(await this.#client.post("/api/v1/account/identities", { body }));
  }

  async unlinkIdentity(kind: IdentityKind, proof: ReauthProof): Promise<AccountSecurityProfile> {
    const body = { reauth: reauthJson(proof) };
    return securityProfileOf(await this.#client.delete(`/api/v1/account/identities/${kind}`, { body }));
  }

  /** This device first, then the latest. */
  async listDevices(): Promise<SignedInDevice[]> {
    const { items = [] } = expectObject(await this.#client.get("/api/v1/account/devices"));
    if (!Array.isArray(items)) throw unexpectedReply();
    const devices = items.map((item) => deviceOf(expectObject(item)));
    return devices.sort((a, b) => Number(b.current) - Number(a.current) || b.lastSeenAt - a.lastSeenAt);
  }

  async signOutOtherDevices(): Promise<void> {
    await this.#client.post("/api/v1/account/devices/logout-others");
  }

  async removeDevice(id: string): Promise<void> {
    await this.#client.delete(`/api/v1/account/devices/${encodeUriComponent(id)}`);
  }
}

/** Which address gets the codes that confirm changes; null when the password does it. */
export function verifierTargetOf({ email, phone }: AccountSecurityProfile): string | null {
  return email || phone || null;
}

/** Whether the account keeps another way to sign in. */
export function canUnlink(profile: AccountSecurityProfile, kind: IdentityKind): boolean {
  const other = kind === "email" ? profile.phone : profile.email;
  return profile[kind] !== "" && (other !== "" || profile.username !== "");
}

/** 8 to 128 characters, as a person counts them. */
export function isValidPasswordLength(text: string): boolean {
  const { length } = [...text];
  return length >= 8 && length <= 128;
}

function securityProfileOf(reply: unknown): AccountSecurityProfile {
  const profile = expectObject(reply);
  if (typeof profile.id !== "string") throw unexpectedReply("unexpected user");
  return {
    email: textOf(profile, "email"),
    phone: textOf(profile, "phone"),
    hasPassword: profile.has_password === true,
    username: textOf(profile, "username"),
  };
}

function deviceOf(item: JsonMembers): SignedInDevice {
  if (typeof item.id !== "string") throw unexpectedReply("unexpected device");
  return {
    id: item.id,
    platform: textOf(item, "platform"),
    name: textOf(item, "name"),
    lastSeenAt: (typeof item.last_seen_at === "string" && parseIsoDate(item.last_seen_at)) || 0,
    current: item.current === true,
  };
}

/** Anything but a text must not pass for "none": an account would seem to lack its address. */
function textOf(members: JsonMembers, name: string): string {
  const value = members[name] ?? "";
  if (typeof value !== "string") throw new TypeError(`"${name}" is no text`);
  return value;
}

function secondsOf(value: unknown): number | null {
  if (value === undefined || value === null) return null;
  if (typeof value !== "bigint" && typeof value !== "number") throw new TypeError("these are no seconds");
  return Math.trunc(Number(value));
}
