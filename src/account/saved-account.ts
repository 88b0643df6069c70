/*
 * Holds the session tokens of one account with the few texts needed to list it, and converts both
 * to and from JSON. Instances are read-only: new tokens lead to a new object.
 */
import { SessionTokens } from "../backend/session-tokens.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";
import type { AccountUser } from "./account-user.ts";

/** An account that is kept signed in on this device beside the current one. Its texts are from when it was current. */
export class SavedAccount {
  readonly tokens: SessionTokens;
  readonly username: string;
  readonly nickname: string;
  readonly avatar: string;

  constructor(fields: { tokens: SessionTokens; username?: string; nickname?: string; avatar?: string }) {
    this.tokens = fields.tokens;
    this.username = fields.username ?? "";
    this.nickname = fields.nickname ?? "";
    this.avatar = fields.avatar ?? "";
  }

  /**
   * Taken from the tokens and not stored separately, so the two can't disagree.
   */
  get userId(): bigint {
    return this.tokens.userId;
  }

  get user(): AccountUser {
    return { id: this.userId, displayName: this.nickname, avatarUrl: this.avatar, signInLabel: this.username };
  }

  /**
   * The spread copies the four own fields and not the getters; `tokens` comes last so that it
   * replaces the old ones.
   */
  withTokens(tokens: SessionTokens): SavedAccount {
    return new SavedAccount({ ...this, tokens });
  }

  toJson(): JsonMembers {
    const { tokens, username, nickname, avatar } = this;
    return { tokens: tokens.toJson(), username, nickname, avatar };
  }

  /**
   * A missing text becomes empty, but one of the wrong type, null included, rejects the whole
   * entry, as do tokens that can't be read.
   */
  static fromJson(json: unknown): SavedAccount | null {
    const { tokens: storedTokens, username = "", nickname = "", avatar = "" } = membersOf(json) ?? {};
    const tokens = SessionTokens.fromJson(storedTokens);
    if (tokens === null || typeof username !== "string" || typeof nickname !== "string") return null;
    return typeof avatar === "string" ? new SavedAccount({ tokens, username, nickname, avatar }) : null;
  }
}
