import type { AccountManager } from "../account/account-manager.ts";
import type { PageCompanion } from "../tabs/browser-page-link.ts";
import type { BrowserTab } from "../tabs/browser-tab.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { onNextFrame } from "../toolkit/frame-ticker.ts";
import type { Route } from "../toolkit/ui-context.ts";
import type { MemberApi } from "./member-api.ts";
import type { CheckinCalendar, WelfareItem } from "./member-records.ts";
import type { Member } from "./start-member.ts";

/** The little that the home page shows of a member's points. */
export interface MemberSnapshot {
  /** Null while nobody is signed in. */
  readonly points: number | null;
  readonly calendar: CheckinCalendar;
  readonly welfare: readonly WelfareItem[];
}

/** Null when a part of it couldn't be loaded. */
export async function loadMemberSnapshot(api: MemberApi, signedIn: boolean): Promise<MemberSnapshot | null> {
  try {
    const [{ level, calendar }, welfare] = await Promise.all([
      signedIn ? api.hub() : api.publicHub(),
      signedIn ? api.welfare() : api.publicWelfare(),
    ]);
    return { points: signedIn ? level.points : null, calendar, welfare };
  } catch (error) {
    debugPrint(`member not read for the home page: ${errorText(error)}`);
    return null;
  }
}

/**
 * Reads the snapshot whenever a home page comes into sight that shows something of it, or somebody else signs in: after
 * the first frames, so that nothing waits for it, and never for a home page in incognito.
 */
export function memberCompanion(
  { api, snapshot }: Pick<Member, "api" | "snapshot">,
  { currentUser }: Pick<AccountManager, "currentUser">,
  lifecycle: AppLifecycle,
): PageCompanion {
  return ({ tabs, context }) => {
    let run = 0;
    let cancel = () => {};
    async function read() {
      if (!snapshot.hasListeners) return;
      const own = ++run;
      const news = await loadMemberSnapshot(api, currentUser.value !== null);
      // Answers can overtake each other.
      if (own === run) snapshot.value = news;
    }

    let home: BrowserTab | null = null;
    function refresh() {
      cancel();
      // The next frame is the one that shows the page.
      if (home) cancel = onNextFrame(() => (cancel = onNextFrame(read)));
    }

    /** Refreshes when a closed page has left the screen: until then its animation needs the time. */
    function refreshAfter({ transition }: Route<unknown>) {
      cancel();
      const look = () => transition.value === "gone" && refresh();
      cancel = transition.subscribe(look);
      look();
    }

    let tab: BrowserTab | null = null;
    let unfollow = () => {};
    function look() {
      if (tabs.current !== tab) {
        unfollow();
        tab = tabs.current;
        unfollow = tab?.state.subscribe(look) ?? (() => {});
      }
      const seen = tab && !tab.incognito && tabs.isShowingNewTabPage(tab) ? tab : null;
      if (seen === home) return;
      home = seen;
      refresh();
    }

    let user = currentUser.value?.id;
    function forgetOthers() {
      if (currentUser.value?.id === user) return;
      user = currentUser.value?.id;
      run++;
      snapshot.value = null;
      refresh();
    }

    const releases = [
      tabs.subscribe(look),
      lifecycle.onResume(refresh),
      currentUser.subscribe(forgetOthers),
      // Today's check-in may have been made on the page that lay over this one.
      context.navigator.addObserver({ didPop: (route) => route.kind === "page" && refreshAfter(route) }),
    ];
    look();
    return () => {
      run++;
      cancel();
      unfollow();
      for (const release of releases) release();
    };
  };
}
