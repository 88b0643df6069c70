/*
 * Decides between the first run and the browser by one stored setting. The first run goes from
 * consent to the slides, and either skipping or finishing them marks it as done; the gate then
 * draws its children by itself. Steps and presses are reported on the way, but nothing is reported
 * from here before the person has agreed.
 */
import { type ReactNode, useState } from "react";
import { appLocalizationsOf } from "../base/localizations.ts";
import type { NMascotMood } from "../kit/art/mascot-animation-state.ts";
import { NMascotImage } from "../kit/art/mascot-image.tsx";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import type { PressAction } from "../kit/press.tsx";
import { NBackdropScaffold } from "../kit/shells/page-scaffold.tsx";
import { trackAction, trackImpression } from "../reporting/brand-events.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useSelected } from "../toolkit/use-value.ts";
import { ConsentScreen } from "./consent-screen.tsx";
import styles from "./onboarding.module.css";
import { SlidePager } from "./slide-pager.tsx";

const PAGE = "onboarding";

/** Shows the browser to those who have been through the first run, and the first run to everybody else. */
export function OnboardingGate(props: {
  settings: SettingsStore;
  /** The person has read what happens to their data, and wants to go on. */
  onAgree: () => void;
  /**
   * Called on refusal. The setting stays unset, so the next start asks again.
   */
  onLeave: () => void;
  children: ReactNode;
}) {
  const { settings, onAgree, onLeave, children } = props;
  // Follows the setting, so `markOnboardingDone` is enough to replace the flow with the children;
  // nobody has to navigate.
  const done = useSelected(settings, () => settings.onboardingDone);
  if (done) return children;
  return <OnboardingFlow onDone={() => settings.markOnboardingDone()} onAgree={onAgree} onLeave={onLeave} />;
}

/** First what happens to the person's data, then what the app is about. */
function OnboardingFlow(props: { onDone: PressAction; onAgree: () => void; onLeave: () => void }) {
  const { onDone, onAgree, onLeave } = props;
  // Lives only in this component. Whoever reloads during the slides starts at the consent again,
  // and `onAgree` is then called once more.
  const [step, setStep] = useState<"consent" | "slides">("consent");
  // `onAgree` goes first, since it is what starts the analytics in the app; the first report comes
  // after it. Slide 0 is reported here because `show` runs only for a move to a slide, and nobody
  // moves to the first one.
  const agree = () => {
    onAgree();
    setStep("slides");
    trackImpression(PAGE, "step", 0);
  };
  return (
    <NBackdropScaffold>
      {step === "consent" ? <ConsentScreen onAgree={agree} onExit={onLeave} /> : <OnboardingSlides onDone={onDone} />}
    </NBackdropScaffold>
  );
}

function OnboardingSlides({ onDone }: { onDone: PressAction }) {
  const texts = appLocalizationsOf(useUiContext());
  const [current, setCurrent] = useState(0);
  // With three slides this is index 2. There the button finishes instead of calling `show(3)`, for
  // which there is no slide.
  const isLast = current === slides.length - 1;
  // The common path for the pager and the button, so that a slide is reported in the same way
  // however it was reached.
  const show = (index: number) => {
    trackImpression(PAGE, "step", index);
    setCurrent(index);
  };
  // Tells where the person stopped: skipping on the second slide gives "skip" with position 1. The
  // result of `onDone` goes back to the pressed button.
  const finish = (element: "skip" | "finish") => {
    trackAction(PAGE, element, { position: current });
    return onDone();
  };
  return (
    <main className={styles.page}>
      <div className={styles.top}>
        <NActionButton label={texts.pick("跳过", "Skip")} textOnly size="compact" onPressed={() => finish("skip")} />
      </div>
      <SlidePager current={current} onChanged={show}>
        {slides.map(({ mood, title, body }) => (
          <div key={mood} className={styles.slide}>
            <NMascotImage mood={mood} size={160} animate />
            <h1 className={styles.slideTitle}>{texts.pick(...title)}</h1>
            <p className={styles.slideBody}>{texts.pick(...body)}</p>
          </div>
        ))}
      </SlidePager>
      <div className={styles.dots} aria-hidden="true">
        {slides.map(({ mood }, index) => (
          <span key={mood} className={`${styles.dot} ${index === current ? styles.currentDot : ""}`} />
        ))}
      </div>
      <div className={styles.actions}>
        <NActionButton
          label={isLast ? texts.pick("开始体验", "Get started") : texts.pick("下一步", "Next")}
          filled
          onPressed={() => (isLast ? finish("finish") : show(current + 1))}
        />
      </div>
    </main>
  );
}

/**
 * One page of the slides, drawn with the mascot in the given mood.
 */
interface Slide {
  /**
   * Also the React key of the slide and of its dot, so it has to be unique in the list.
   */
  readonly mood: NMascotMood;
  /**
   * Chinese first, as the pair is spread into `texts.pick`.
   */
  readonly title: [chinese: string, english: string];
  readonly body: [chinese: string, english: string];
}

/**
 * The length of this list sets the number of dots and the last step, so a slide can be added here
 * alone. Reported positions are indexes into it: reordering changes what they mean.
 */
const slides: readonly Slide[] = [
  {
    mood: "happy",
    title: ["为浏览而生", "Built for browsing"],
    body: [
      "轻快的内核, 干净的界面, 打开就是网页。",
      "A fast engine and a clean interface. Open it and you are on the web.",
    ],
  },
  {
    mood: "curious",
    title: ["书签多端同步", "Bookmarks everywhere"],
    body: [
      "登录后书签自动同步, 换手机、换设备都不用重新收藏。",
      "Sign in and your bookmarks sync automatically, on every device you use.",
    ],
  },
  {
    mood: "proud",
    title: ["积分与福利", "Points and perks"],
    body: [
      "签到、做任务赚积分, 兑换会员和福利。",
      "Check in and finish tasks to earn points, then redeem them for membership and perks.",
    ],
  },
];
