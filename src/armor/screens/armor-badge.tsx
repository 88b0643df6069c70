import { isInternalPageUrl } from "../../addresses/page-kinds.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { parseUri } from "../../formats/uri.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { type PressAction, runAction } from "../../kit/press.tsx";
import type { BrowserPageLink } from "../../tabs/browser-page-link.ts";
import type { BrowserTab } from "../../tabs/browser-tab.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import type { ArmorController } from "../armor-controller.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import { siteStatusFor } from "../site-status.ts";
import styles from "./armor-badge.module.css";
import { ArmorColors } from "./armor-colors.tsx";
import { showFingerprintArmor } from "./armor-status-panel.tsx";
import { type ArmorBadgeLook, badgeLookOf } from "./badge-look.ts";
import { NIdentityAvatar } from "./marks.tsx";
import { useArmor } from "./use-armor.ts";

/** Tells in the address bar what the armor does on the page; nothing for the app's own pages. */
export function ArmorBadgeButton(props: { armor: ArmorController; page: BrowserPageLink; tab: BrowserTab }) {
  const { armor, page, tab } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  useArmor(armor);
  useValue(tab.state);
  const error = useValue(tab.loadError);
  const isDesktop = useValue(tab.desktopMode);
  // What a page has made itself ("blob:https://…") is its site's, too.
  const url = (error?.url ?? page.tabs.urlOf(tab)).replace(/^blob:/i, "");
  if (url === "" || isInternalPageUrl(url)) return null;
  const host = parseUri(url)?.host || null;
  const { incognito } = tab;
  const site = { host, hasNoAddress: host === null, incognito, isDesktop, reload: () => tab.reload() };
  const look = badgeLookOf(texts, siteStatusFor(armor, host, site.hasNoAddress, site), armor.kernelConnected);
  const { activeIdentity } = armor;
  const identity = activeIdentity.kind === "fixed" ? activeIdentity : null;
  return (
    <ArmorBadgeFace look={look} identity={identity} onTap={() => showFingerprintArmor(page.context, armor, site)} />
  );
}

function ArmorBadgeFace(props: { look: ArmorBadgeLook; identity: ArmorIdentity | null; onTap: PressAction }) {
  const { look, identity, onTap } = props;
  const { icon, count, warns } = look;
  const label = identity ? `${look.label} · ${identity.name}` : look.label;
  return (
    <ArmorColors className={styles.place}>
      <button
        type="button"
        className={`${styles.badge} ${warns ? styles.warning : ""}`}
        title={label}
        aria-label={label}
        onClick={() => runAction(onTap)}
      >
        <Ink />
        <NIcon glyph={icon} size={20} />
        {count !== null && <span className={styles.count}>{count}</span>}
        {warns && <span className={styles.dot} />}
        {identity && <NIdentityAvatar spec={identity} size={16} />}
      </button>
    </ArmorColors>
  );
}
