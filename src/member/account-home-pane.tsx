/*
 * Draws the account page of a signed-in person: a head with avatar and tier, tiles with numbers,
 * and rows that lead to other pages. The numbers come from `useStanding`, whose `refresh` serves
 * the list's own refreshing and also runs after a page opened through `openEntry` is left. Feature
 * checks and the address of the activity pages decide which member rows there are. The check-in
 * row tries the activity pages first and falls back to a page of the app.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { AccountAvatar } from "../account/account-avatar.tsx";
import pages from "../account/account-pages.module.css";
import { accountPage } from "../account/account-route.tsx";
import { useAccountManager } from "../account/account-scope.tsx";
import { AccountSwitchEntry } from "../account/account-switch-page.tsx";
import { accountText } from "../account/account-texts.ts";
import { type AccountUser, nameOf } from "../account/account-user.ts";
import { AgeGate } from "../account/age-gate.ts";
import { confirmSignOut } from "../account/confirm-sign-out.tsx";
import { DevicesPage } from "../account/devices-page.tsx";
import { LinkedAccountsPage } from "../account/linked-accounts-page.tsx";
import { openProfilePage } from "../account/profile-page.tsx";
import { type ActivitySection, activityHubUrl, memberHubUrl } from "../addresses/activity-section.ts";
import { formatDate } from "../base/format-time.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { Refreshable } from "../kit/content/lists/refreshable.tsx";
import { NBadge, NCountBadge } from "../kit/content/rows/badges.tsx";
import { NInfoRow } from "../kit/content/rows/info-row.tsx";
import { NListGroup } from "../kit/content/rows/list-group.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { runAction } from "../kit/press.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { openRemoteTabsPage, RemoteTabsKey, remoteTabsTitle } from "../sync/remote-tabs-page.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useProvided, useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import styles from "./account-home-pane.module.css";
import { isSectionOn } from "./activity-pages/activity-parts.ts";
import { activitySectionTitle, hasMemberHub, memberHubTitle } from "./activity-sections.ts";
import { CheckinTasksPage } from "./check-in-page.tsx";
import { InvitePage } from "./invite-page.tsx";
import type { MemberLevel } from "./member-records.ts";
import type { MemberServices } from "./member-services.ts";
import { MessagesPage, messagesTitle } from "./messages-page.tsx";
import { PointsRecordsPage, pointsRecordsTitle } from "./points-records-page.tsx";
import { hasPoints } from "./rewards.ts";
import { NStatTile, StatCard } from "./stat-tile.tsx";
import { useStanding } from "./use-standing.tsx";

/** What a signed-in person finds under "Account": name and points, and the ways to all pages of the account. */
export function AccountHomePane({ user, services }: { user: AccountUser; services: MemberServices }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const manager = useAccountManager();
  // May be missing, and the row for remote tabs is then left out.
  const remoteTabs = useProvided(RemoteTabsKey);
  // Read through the hook, so the welfare row can follow a change of the address.
  // `openActivitySection` reads the address again at the moment of the tap.
  const hasActivityPages = useValue(activityHubUrl) !== null;
  // Can be empty: the avatar then gets "?" and the heading a general word.
  const name = nameOf(user);
  // `level` and `unread` are null until they are known. The tiles are given that null, so unknown
  // points aren't passed off as 0; the badge on the messages row takes 0 instead.
  const { level, unread, refresh } = useStanding(services.member, user);
  const scroller = useRef<HTMLDivElement>(null);
  // Nobody waits for these two. Each promise goes to `logFailure` by itself, so when one is
  // rejected the other still runs its course.
  useEffect(() => {
    // The profile and the confirmation of age may have changed on another device.
    logFailure(manager.refreshProfile(), "profile not read: ");
    logFailure(AgeGate.instance.reconcileWithServer(services.member), "age gate: ");
  }, [manager, services]);

  /** Opens a page and refreshes this one afterwards: what it shows may have been changed there. */
  async function openEntry(open: () => Promise<unknown>) {
    // If opening is rejected, the refresh is skipped and the error goes on to the caller.
    await open();
    // This pane may have been taken away while the other page was open, and then there is nothing
    // left to refresh.
    if (context.mounted) await refresh();
  }
  // Marks its pages with "requiresLogin". The row for switching accounts builds its page without
  // that mark and therefore goes to `openEntry` directly.
  const openPage = (name: string, page: ReactNode) =>
    openEntry(() => pushPage(context, accountPage(name, page, "requiresLogin")));
  const openProfile = () => openEntry(() => openProfilePage(context));
  // The welfare centre needs no check of its own: there is none without points.
  const hasMemberEntries = hasMemberHub() || hasPoints() || isSectionOn("invite");
  // Messages and points can be opened both from a tile and from a row, so each has one function
  // for the two places.
  const openMessages = () => openPage("member/messages", <MessagesPage api={services.member} />);
  const openPoints = () => openPage("member/points", <PointsRecordsPage services={services} />);

  // Nothing happens to the session unless the person confirms.
  async function signOut() {
    if (await confirmSignOut(context, manager)) await manager.signOut();
  }
  // `hasMemberEntries` keeps a group without rows from being drawn. It has to be true whenever one
  // of the rows inside would appear, so a new row with a condition of its own needs that condition
  // there too.
  return (
    <Refreshable scroller={scroller} onRefresh={refresh}>
      <div className={pages.page}>
        <div className={styles.head}>
          <button
            type="button"
            className={styles.avatar}
            aria-label={accountText(texts, "profile")}
            onClick={() => runAction(openProfile)}
          >
            <AccountAvatar name={name || "?"} imageUrl={user.avatarUrl} size={72} />
          </button>
          <h2 className={styles.name}>{name || texts.pick("我的", "我的", "Account")}</h2>
          <Tier level={level} />
        </div>
        <div className={styles.numbers}>
          <StatCard>
            {hasPoints() && (
              <NStatTile
                value={level?.points ?? null}
                label={texts.pick("积分", "積分", "Points")}
                onTap={openPoints}
              />
            )}
            <NStatTile value={unread} label={messagesTitle(texts)} onTap={openMessages} />
          </StatCard>
        </div>
        {hasMemberEntries && (
          <NListGroup>
            {hasMemberHub() && (
              <NInfoRow
                title={memberHubTitle(texts)}
                icon={glyphs.calendarCheck}
                hue="blue"
                chevron
                onTap={async () => {
                  // True means that the activity pages took over. Only with false, when there is
                  // no address or no opener, does the app's own check-in page follow.
                  if (await openActivitySection(null)) return;
                  await openPage("member/activity", <CheckinTasksPage api={services.member} />);
                }}
              />
            )}
            {hasActivityPages && isSectionOn("welfare") && (
              <NInfoRow
                title={activitySectionTitle(texts, "welfare")}
                icon={glyphs.gift}
                hue="pink"
                chevron
                onTap={() => openActivitySection("welfare")}
              />
            )}
            {hasPoints() && (
              <NInfoRow title={pointsRecordsTitle(texts)} icon={glyphs.coins} hue="purple" chevron onTap={openPoints} />
            )}
            {isSectionOn("invite") && (
              <NInfoRow
                title={activitySectionTitle(texts, "invite")}
                icon={glyphs.userPlus}
                hue="pink"
                chevron
                onTap={() => openPage("member/invite", <InvitePage services={services} />)}
              />
            )}
          </NListGroup>
        )}
        <NListGroup>
          <NInfoRow
            title={messagesTitle(texts)}
            icon={glyphs.bell}
            hue="blue"
            trailing={<NCountBadge count={unread ?? 0} />}
            chevron
            onTap={openMessages}
          />
          <NInfoRow
            title={accountText(texts, "profile")}
            subtitle={name}
            icon={glyphs.user}
            hue="purple"
            chevron
            onTap={openProfile}
          />
          <NInfoRow
            title={accountText(texts, "security")}
            icon={glyphs.shield}
            hue="pink"
            chevron
            onTap={() => openPage("account/settings", <LinkedAccountsPage />)}
          />
          <NInfoRow
            title={accountText(texts, "switchAccount")}
            icon={glyphs.arrowLeftRight}
            hue="blue"
            chevron
            onTap={() => openEntry(() => pushPage(context, accountPage("account/switch", <AccountSwitchEntry />)))}
          />
          <NInfoRow
            title={accountText(texts, "devices")}
            icon={glyphs.monitorSmartphone}
            hue="cyan"
            chevron
            onTap={() => openPage("account/devices", <DevicesPage api={services.profile} />)}
          />
          {remoteTabs && (
            <NInfoRow
              title={remoteTabsTitle(texts)}
              icon={glyphs.cloud}
              hue="blue"
              chevron
              onTap={() => openRemoteTabsPage(context, remoteTabs)}
            />
          )}
        </NListGroup>
        <div className={pages.action}>
          <NActionButton label={accountText(texts, "signOut")} onPressed={() => runAction(signOut)} />
        </div>
      </div>
    </Refreshable>
  );
}

/** Has its room before the level is known, so that nothing below moves when it appears. */
function Tier({ level }: { level: MemberLevel | null }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Also false while `level` is null, but the badge is drawn only with a level, so an unknown tier
  // isn't shown as VIP. Any known tier other than "free" is.
  const isFree = level?.tier === "free";
  // A free tier shows no date, even if the level carries one. A paid tier without a date gets the
  // badge alone.
  const expiry = isFree || !level?.tierExpiresAt ? null : formatDate(context, level.tierExpiresAt);
  return (
    <div className={styles.tier}>
      {level && (
        <NBadge
          text={isFree ? texts.pick("普通用户", "普通使用者", "Standard member") : "VIP"}
          tone={isFree ? "neutral" : "brand"}
        />
      )}
      {expiry && <span>{texts.pick(`有效期至 ${expiry}`, `有效期至 ${expiry}`, `Valid until ${expiry}`)}</span>}
    </div>
  );
}

/** Opens the activity pages, the hub without a section. Answers whether there are any. */
async function openActivitySection(section: ActivitySection | null): Promise<boolean> {
  // Taken once into a constant, so that the opener that was checked is the one that is called.
  const open = pageOpener.current;
  // Answers false before anything has opened, which leaves the caller free to show another page
  // instead.
  if (activityHubUrl.value === null || !open) return false;
  // Without a section `section && "member"` is null, so the hub's address is built with null
  // twice; "welfare" gives "member" and "welfare". The answer comes only after the opener's
  // promise has settled.
  await open(memberHubUrl(activityHubUrl.value, section && "member", section), true);
  return true;
}
