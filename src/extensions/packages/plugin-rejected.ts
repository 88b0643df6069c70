/** The rules that a plugin's package and ticket can break, with the codes by which logs name them. */
const codes = {
  ticketMalformed: "TICKET_MALFORMED",
  schemaUnsupported: "SCHEMA_UNSUPPORTED",
  keyUnknown: "KEY_UNKNOWN",
  keyRevoked: "KEY_REVOKED",
  sigInvalid: "SIG_INVALID",
  payloadMalformed: "PAYLOAD_MALFORMED",
  domainMismatch: "DOMAIN_MISMATCH",
  pkgShaMismatch: "PKG_SHA_MISMATCH",
  claimMismatch: "CLAIM_MISMATCH",
  pkgFormatInvalid: "PKG_FORMAT_INVALID",
  crxHeaderInvalid: "CRX_HEADER_INVALID",
  crxKeyInvalid: "CRX_KEY_INVALID",
  crxProofMissing: "CRX_PROOF_MISSING",
  crxSigInvalid: "CRX_SIG_INVALID",
} as const;

export type PluginRejectReason = keyof typeof codes;

/** A package or ticket isn't what it must be: the first rule that it breaks, and what about it. */
export class PluginRejected extends Error {
  override readonly name = "PluginRejected";
  readonly reason: PluginRejectReason;
  readonly detail: string;

  constructor(reason: PluginRejectReason, detail = "") {
    super(`PluginRejected(${codes[reason]} ${detail})`);
    this.reason = reason;
    this.detail = detail;
  }
}
