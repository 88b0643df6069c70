import { CloudError } from "../cloud-error.ts";
import type { Routes } from "../subject.node.ts";
import { newTypedCode } from "../typed-code.node.ts";
import type { MemberServices } from "./member-services.node.ts";
import type { Messages } from "./messages.node.ts";

/** Who has invited whom. Both earn points once the friend is active, which the first check-in shows. */
export class Invitations {
  readonly #member: MemberServices;
  readonly #messages: Messages;

  constructor(member: MemberServices, messages: Messages) {
    this.#member = member;
    this.#messages = messages;
    // A row outlives both accounts: with new ones the same device could earn the points again and again.
    member.database.create(`
      CREATE TABLE IF NOT EXISTS member_codes (
        account TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, code TEXT NOT NULL UNIQUE
      ) STRICT;
      CREATE TABLE IF NOT EXISTS member_invitations (
        device TEXT PRIMARY KEY, friend TEXT UNIQUE REFERENCES accounts ON DELETE SET NULL,
        inviter TEXT REFERENCES accounts ON DELETE SET NULL, active INTEGER NOT NULL DEFAULT 0
      ) STRICT;
      CREATE INDEX IF NOT EXISTS member_invitations_of ON member_invitations (inviter);
    `);
  }

  countsOf(account: string | null): { invited: number; activated: number } {
    return this.#member.database.one`
      SELECT count(*) AS invited, count(*) FILTER (WHERE active = 1) AS activated
      FROM member_invitations WHERE inviter = ${account}`!;
  }

  /** Pays for an invitation at the friend's first check-in. To be called in the transaction that books that. */
  activate(friend: string): void {
    const { database, limits, points } = this.#member;
    const invitation = database.one<{ inviter: string | null }>`
      SELECT inviter FROM member_invitations WHERE friend = ${friend} AND active = 0`;
    if (!invitation) return;
    database.run`UPDATE member_invitations SET active = 1 WHERE friend = ${friend}`;
    points.add(friend, limits.friendPoints);
    const { inviter } = invitation;
    if (inviter === null) return;
    const earned = this.countsOf(inviter).activated <= limits.rewardedFriends ? limits.friendPoints : 0;
    if (earned > 0) points.add(inviter, earned);
    this.#messages.add(inviter, { kind: "friend", points: earned });
  }

  routes(): Routes {
    const { database, limits } = this.#member;
    return {
      "GET /api/v1/member/invite": ({ session }) => {
        const counts = this.countsOf(session.account);
        return {
          code: this.#codeOf(session.account),
          ...counts,
          rewarded: Math.min(counts.activated, limits.rewardedFriends),
        };
      },

      "POST /api/v1/member/invite/bind": async (request) => {
        const code = (await request.json()).text("code", 100).replace(/\s/g, "").toUpperCase();
        // The device is the one that signed in, whatever the request says.
        const { account, device } = request.session;
        const owner = database.one<{ account: string }>`SELECT account FROM member_codes WHERE code = ${code}`;
        if (!owner) throw new CloudError("invalid_code");
        const inviter = owner.account;
        const known = database.one<{ isSame: 0 | 1 }>`
          SELECT friend IS ${account} AND inviter IS ${inviter} AS isSame FROM member_invitations
          WHERE friend = ${account} OR device = ${device} OR (friend = ${inviter} AND inviter = ${account})
          ORDER BY isSame DESC`;
        // The answer to the first time may have got lost.
        if (known?.isSame) return;
        if (known || inviter === account) throw new CloudError("not_eligible");
        database.run`INSERT INTO member_invitations (device, friend, inviter) VALUES (${device}, ${account}, ${inviter})`;
      },
    };
  }

  /** The code with which an account invites others. It never changes. */
  #codeOf(account: string): string {
    const { database } = this.#member;
    const known = database.one<{ code: string }>`SELECT code FROM member_codes WHERE account = ${account}`;
    if (known) return known.code;
    const code = newTypedCode();
    database.run`INSERT INTO member_codes (account, code) VALUES (${account}, ${code})`;
    return code;
  }
}
