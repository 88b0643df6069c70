import type { NimbrelPagesLocalizations } from "../../base/localizations.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import { type FpIdentityKind, identityLabel } from "../armor-vocabulary.ts";
import { consistencyFindings } from "../identity-consistency.ts";

/** What the marks and rows of an identity show. */
export interface ArmorAvatarSpec {
  readonly id: string;
  readonly name: string;
  readonly kind: FpIdentityKind;
  readonly subtitle: string;
  readonly inUse: boolean;
  /** Whether the identity's traits don't fit together. */
  readonly flagged: boolean;
}

export function avatarSpecOf(
  texts: NimbrelPagesLocalizations,
  identity: ArmorIdentity,
  activeId: string,
): ArmorAvatarSpec {
  return {
    id: identity.id,
    name: identityLabel(texts, identity),
    kind: identity.kind,
    subtitle: identityBindingText(texts, identity),
    inUse: identity.id === activeId,
    flagged: consistencyFindings(identity.values).length > 0,
  };
}

export function identityBindingText(texts: NimbrelPagesLocalizations, { kind, binding }: ArmorIdentity): string {
  if (kind === "auto") return texts.pick("所有未绑定的标签", "所有未繫結的標籤", "All unbound tabs");
  if (kind === "real") return texts.pick("不绑定，手动切换", "不繫結，手動切換", "Not bound; switch manually");
  return binding || texts.pick("未绑定，手动切换", "未繫結，手動切換", "Not bound; switch manually");
}
