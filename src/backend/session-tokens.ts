import { parseIsoDate } from "../formats/dates.ts";
import { sha256Hex } from "../formats/hashes.ts";
import { type JsonMembers, membersOf } from "../formats/json.ts";
import { unexpectedReply } from "./api-exception.ts";
import { nonEmptyString } from "./reply.ts";

/** The keys of one account's session. Times are whole seconds since 1970, by the server's clock. */
export class SessionTokens {
  /** Never 0, unless an older version has stored it so. */
  readonly userId: bigint;
  readonly token: string;
  readonly expire: number;
  /** "" when there is none. */
  readonly refreshToken: string;
  /** 0 when nobody knows. */
  readonly refreshExpire: number;

  constructor(fields: Omit<SessionTokens, "toJson">) {
    this.userId = fields.userId;
    this.token = fields.token;
    this.expire = fields.expire;
    this.refreshToken = fields.refreshToken;
    this.refreshExpire = fields.refreshExpire;
  }

  toJson(): JsonMembers {
    const { token, expire, refreshToken, refreshExpire, userId } = this;
    return { token, expire, refreshToken, refreshExpire, userId };
  }

  static fromJson(json: unknown): SessionTokens | null {
    const { token, expire, refreshToken = "", refreshExpire = 0, userId = 0 } = membersOf(json) ?? {};
    if (typeof token !== "string" || typeof refreshToken !== "string") return null;
    const [expireSeconds, refreshSeconds, id] = [expire, refreshExpire, userId].map(integerOf);
    if (expireSeconds == null || refreshSeconds == null || id == null) return null;
    return new SessionTokens({
      userId: id,
      token,
      expire: Number(expireSeconds),
      refreshToken,
      refreshExpire: Number(refreshSeconds),
    });
  }
}

function integerOf(value: unknown): bigint | null {
  if (typeof value === "number" && Number.isFinite(value)) return BigInt(Math.trunc(value));
  return typeof value === "bigint" ? value : null;
}

/**
 * The tokens in the reply to a sign-in or a refresh. A refresh brings new ones for the user of `previous`, and may leave
 * the user out.
 */
export function parseTokenReply(reply: JsonMembers, previous: SessionTokens | null = null): SessionTokens {
  const token = nonEmptyString(reply.access_token);
  const refreshToken = nonEmptyString(reply.refresh_token);
  const expire = secondsOf(reply.access_expires_at);
  const refreshExpire = secondsOf(reply.refresh_expires_at);
  const id = membersOf(reply.user)?.id;
  const userId = typeof id === "string" ? accountNumericId(id) : (previous?.userId ?? 0n);
  // With the tokens of somebody else, one account's bookmarks would go to another.
  const isExpected = userId !== 0n && (previous?.userId || userId) === userId;
  if (token === null || refreshToken === null || expire === null || refreshExpire === null || !isExpected) {
    throw unexpectedReply("unexpected tokens");
  }
  return new SessionTokens({ userId, token, expire, refreshToken, refreshExpire });
}

function secondsOf(time: unknown): number | null {
  const milliseconds = typeof time === "string" ? parseIsoDate(time) : null;
  return milliseconds === null ? null : Math.floor(milliseconds / 1000);
}

/** The number under which this device keeps an account's things: the same on every device, never 0. */
export function accountNumericId(id: string): bigint {
  const number = BigInt(`0x${sha256Hex(id).slice(0, 13)}`);
  return number === 0n ? 1n : number;
}
