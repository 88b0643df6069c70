import { CloudError } from "../cloud-error.ts";
import type { JsonFields } from "../json-fields.ts";

/** An address that belongs to one account at most, in the one form in which it is stored and compared. */
export interface Identity {
  readonly kind: "username" | "email" | "phone";
  readonly value: string;
}

/** The kinds of addresses, by the names that requests have for them. */
const channels: Readonly<Record<string, Identity["kind"]>> = { username: "username", email: "email", sms: "phone" };

/** Who a request's `channel` and `target` mean. The target comes as it was typed. */
export function readIdentity(fields: JsonFields): Identity {
  const kind = kindOfChannel(fields);
  const typed = fields.text("target", 320).trim();
  return { kind, value: kind === "phone" ? typed.replace(/[ ()-]/g, "") : typed.toLowerCase() };
}

/** The same for an email address or a phone number, to which codes can be sent. */
export function readCodeAddress(fields: JsonFields): Identity {
  const identity = readIdentity(fields);
  if (identity.kind === "username") throw new CloudError("method_disabled");
  const pattern = identity.kind === "email" ? /^[^@\s]+@[^@\s]+$/ : /^\+[1-9][0-9]{6,14}$/;
  if (!pattern.test(identity.value)) throw new CloudError("bad_request");
  return identity;
}

export function kindOfChannel(fields: JsonFields): Identity["kind"] {
  const channel = fields.text("channel");
  const kind = Object.hasOwn(channels, channel) ? channels[channel] : undefined;
  if (!kind) throw new CloudError("method_disabled");
  return kind;
}
