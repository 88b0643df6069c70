import { accountPage } from "../account/account-route.tsx";
import { activityHubUrl, memberHubUrl } from "../addresses/activity-section.ts";
import { appLocalizationsOf, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { FeatureFlags } from "../brand/feature-flags.ts";
import { glyphs } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { activitySectionTitle, hasCheckinPage, memberHubTitle } from "../member/activity-sections.ts";
import { CheckinTasksPage } from "../member/check-in-page.tsx";
import type { AppSection, BrowserPageLink, SectionRequest } from "../tabs/browser-page-link.ts";
import { contextOfNow } from "../tabs/context-of-now.ts";
import type { AppParts } from "./start-up.ts";

/**
 * The activity centre, a page in a tab, under both names by which it is opened. Without it there is the app's own page
 * for check-in and tasks.
 */
export function memberSections({ pageHosts, member }: AppParts): readonly AppSection[] {
  const isOnItsWay = () => !pageHosts.localPagesReady.isComplete;
  async function open(page: BrowserPageLink, { part }: SectionRequest): Promise<undefined> {
    const context = contextOfNow(page);
    // Right after the start the page engine may still be loading the page.
    if (activityHubUrl.value === null) await pageHosts.waitFor(pageHosts.localPagesReady);
    if (!context.mounted) return;
    if (activityHubUrl.value !== null) {
      await page.openPageUrl(memberHubUrl(activityHubUrl.value, part ? "home" : null, part), true);
    } else if (hasCheckinPage()) {
      if (!(await page.ensureSignedIn()) || !context.mounted) return;
      await pushPage(context, accountPage("member/activity", <CheckinTasksPage api={member.api} />, "requiresLogin"));
    } else {
      showToast(context, appLocalizationsOf(context).pick("这个页面还打不开", "This page isn't available yet"));
    }
  }
  const section = {
    icon: glyphs.gift,
    name(context: BrowserPageLink["context"]) {
      const texts = pagesLocalizationsOf(context);
      return isOnItsWay() ? activitySectionTitle(texts, "hub") : memberHubTitle(texts);
    },
    open,
  };
  // Offered right after the start, too, when nobody knows yet: a menu doesn't change while it is open.
  const isOffered = () =>
    (activityHubUrl.value !== null || isOnItsWay()) && BrandPack.current.isFeatureEnabled(FeatureFlags.activityCenter);
  return [
    { ...section, id: "activity", isInMenu: isOffered },
    { ...section, id: "checkin" },
  ];
}
