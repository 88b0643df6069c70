/*
 * Picks the section to show from the address, loads the answer it needs and keeps the page title,
 * failure toasts and scroll place in step. ShownSection asks for the answer on entry and whenever
 * the page is seen again; Loaded holds the section back until a value is there. HubSection, for
 * one, counts on that and reads the value without a check. For two of the sections a plain panel
 * takes the place of head and content.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef } from "react";
import type { ActivitySection } from "../../addresses/activity-section.ts";
import { failureNotice } from "../../base/failure-notice.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { showToastInFront } from "../../kit/overlays/toasts.tsx";
import { NPageBackdrop } from "../../kit/shells/page-backdrop.tsx";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../../toolkit/use-value.ts";
import { activitySectionTitle } from "../activity-sections.ts";
import type { ActivityAddress } from "./activity-address.tsx";
import type { ActivityCenter } from "./activity-center.ts";
import { type ActivityParts, isSectionOn } from "./activity-parts.ts";
import { BalanceHead } from "./balance-head.tsx";
import { Claims } from "./claims.tsx";
import { failureText } from "./failure-text.ts";
import { LoadingCard, NoteCard } from "./held-card.tsx";
import { HubSection } from "./hub-section.tsx";
import { onSeenAgain } from "./seen-again.tsx";
import styles from "./shown-section.module.css";
import { AiSection, InviteSection } from "./task-list.tsx";
import { WelfareOffers } from "./welfare-offers.tsx";

/** The section that the address names, below a head that stays from one to the next. */
export function ShownSection({ center, address }: { center: ActivityCenter; address: ActivityAddress }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const named = useValue(address.section);
  // A section that is off falls back to the hub. Everything below goes by `section`; the address
  // itself stays as it is.
  const section = isSectionOn(named) ? named : "hub";
  const title = activitySectionTitle(texts, section);
  useEffect(() => {
    document.title = title;
  }, [title]);

  // The two share one answer, so moving between them leaves the effect below alone, while a move
  // between them and the hub asks anew.
  const answer = section === "welfare" || section === "claims" ? center.welfare : center.hub;
  useEffect(() => {
    const load = () => void answer.load();
    load();
    return onSeenAgain(load);
  }, [answer]);

  // What install returns becomes the effect's cleanup. The texts are looked up when an error
  // arrives, so they needn't be a dependency.
  useEffect(
    () =>
      failureNotice.install((error) => {
        showToastInFront(context, failureText(pagesLocalizationsOf(context), error), { tone: "error" });
      }),
    [context],
  );
  // Has to stand above the return for "flip" and "streak": React needs the same hooks in the same
  // order in each render.
  const scroller = useKeptScroll(section);
  const parts: ActivityParts = { center, open: (next) => address.open(next) };
  if (section === "flip" || section === "streak") return <NothingRunning {...parts} />;
  return (
    <NPageBackdrop>
      <div ref={scroller} className={styles.scroller}>
        <main className={styles.page}>
          <BalanceHead {...parts} section={section} />
          <Loaded answer={answer}>
            {section === "hub" && <HubSection {...parts} />}
            {section === "welfare" && <WelfareOffers {...parts} />}
            {section === "claims" && <Claims {...parts} />}
            {section === "invite" && <InviteSection {...parts} />}
            {section === "ai" && <AiSection {...parts} />}
          </Loaded>
        </main>
      </div>
    </NPageBackdrop>
  );
}

/** Shows the content once an answer is there. It stays, whether later questions succeed or not. */
function Loaded(props: { answer: ActivityCenter["hub"] | ActivityCenter["welfare"]; children: ReactNode }) {
  const { answer, children } = props;
  const { value, hasFailed } = useNotifier(answer);
  const texts = pagesLocalizationsOf(useUiContext());
  // The value comes before the failure, so a failed reload leaves the old content up. The children
  // are only elements until returned here; their components don't run, and don't read the value,
  // before it exists.
  if (value) return children;
  if (!hasFailed) return <LoadingCard />;
  return (
    <NoteCard
      text={texts.pick("加载失败", "載入失敗", "Couldn't load")}
      button={{ label: texts.pick("重试", "重試", "Retry"), onPressed: () => answer.load() }}
    />
  );
}

/** Each section is found again where it was left. */
function useKeptScroll(section: ActivitySection) {
  const scroller = useRef<HTMLDivElement>(null);
  // A ref, so that noting a place while scrolling renders nothing.
  const places = useRef(new Map<ActivitySection, number>());
  // A layout effect sets the place before the browser paints, so the new section doesn't flash at
  // the old one's.
  useLayoutEffect(() => {
    const element = scroller.current;
    // The panel for "flip" and "streak" has no scroller. The effect runs again at the next
    // section.
    if (!element) return;
    const kept = places.current;
    element.scrollTop = kept.get(section) ?? 0;
    // Bound to this section: the cleanup removes it before the next section's place is set, so
    // neither writes to the other's entry.
    const keep = () => kept.set(section, element.scrollTop);
    element.addEventListener("scroll", keep, { passive: true });
    return () => element.removeEventListener("scroll", keep);
  }, [section]);
  return scroller;
}

function NothingRunning({ open }: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <NPageBackdrop>
      <NStatusPanel
        icon={glyphs.gift}
        title={texts.pick("现在没有限时活动", "現在沒有限時活動", "Nothing is running right now")}
        message={texts.pick("签到和任务每天都有。", "簽到和任務每天都有。", "There are check-ins and tasks every day.")}
        primaryLabel={activitySectionTitle(texts, "hub")}
        onPrimary={() => open("hub")}
      />
    </NPageBackdrop>
  );
}

/** For tabs in which the app doesn't talk to this page. */
export function OrdinaryTabsOnly() {
  // Needs neither center nor address, and so sets the page title on its own.
  const texts = pagesLocalizationsOf(useUiContext());
  const title = activitySectionTitle(texts, "hub");
  useEffect(() => {
    document.title = title;
  }, [title]);
  return (
    <NPageBackdrop>
      <NStatusPanel
        icon={glyphs.hatGlasses}
        mood="sleepy"
        title={texts.pick("这里打不开活动中心", "這裡打不開活動中心", "The activity center isn't here")}
        message={texts.pick(
          "无痕标签不知道你是谁。\n请在普通标签里打开。",
          "無痕標籤不知道你是誰。\n請在普通標籤裡開啟。",
          "Incognito tabs don't know who you are.\nOpen it in an ordinary tab.",
        )}
      />
    </NPageBackdrop>
  );
}
