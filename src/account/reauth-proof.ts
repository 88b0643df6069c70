import type { JsonMembers } from "../formats/json.ts";
import { codeChannelFor } from "./sign-in-targets.ts";

/** What shows that it is really the account's owner who changes it. */
export type ReauthProof = ReauthPasswordProof | ReauthCodeProof;

export interface ReauthPasswordProof {
  readonly kind: "password";
  readonly password: string;
}

/** A code that was sent to one of the account's own addresses. */
export interface ReauthCodeProof {
  readonly kind: "code";
  readonly target: string;
  readonly code: string;
}

/**
 * The proof in what somebody has typed; null when that is nothing. Without an address for codes it is the
 * password, in which a space counts.
 */
export function reauthProofFrom(verifierTarget: string | null, typed: string): ReauthProof | null {
  if (verifierTarget === null) return typed === "" ? null : { kind: "password", password: typed };
  const code = typed.trim();
  return code === "" ? null : { kind: "code", target: verifierTarget, code };
}

export function reauthJson(proof: ReauthProof): JsonMembers {
  if (proof.kind === "password") return { password: proof.password };
  return { channel: codeChannelFor(proof.target), code: proof.code };
}
