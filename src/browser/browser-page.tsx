import { type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { runAction } from "../kit/press.tsx";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import { PageView } from "../tabs/page-view.tsx";
import { deviceFacts } from "../toolkit/device-facts.ts";
import { PopScope } from "../toolkit/navigator.tsx";
import { useSecondTaps } from "../toolkit/second-taps.tsx";
import type { UiContext } from "../toolkit/ui-context.ts";
import { TickerMode, useIsCurrentRoute, useUiContext } from "../toolkit/ui-context.tsx";
import { useOwned, useSelected, useValue } from "../toolkit/use-value.ts";
import { AddressBarSuggestions } from "./address-overlay.tsx";
import { Appearing } from "./appearing.tsx";
import styles from "./browser-page.module.css";
import { type BrowserPageServices, BrowserPageState } from "./browser-page-state.ts";
import { FindInPageBar } from "./find-in-page-bar.tsx";
import { PageErrorOverlay } from "./page-error-overlay.tsx";
import { usePagePrompts } from "./page-prompts.tsx";
import { PageScreen } from "./page-screen.tsx";
import { PrivateArea } from "./private-area.tsx";
import { TabContent } from "./tab-content.tsx";
import { TabSwitcher } from "./tab-switcher.tsx";
import { BrowserToolbar } from "./toolbar.tsx";
import { TopBar } from "./top-bar.tsx";
import { useCurrentPage } from "./use-current-page.tsx";

/** The app's main screen: the web, with what it takes to get around in it. */
export function BrowserPage({ services }: { services: BrowserPageServices }) {
  const place = useRef<UiContext | null>(null);
  const page = useOwned(() => new BrowserPageState(services, new PageScreen(() => place.current!)));
  const isIncognito = useSelected(page.tabs, ({ current }) => current?.incognito ?? false);
  const switcherOpen = useValue(page.switcherOpen);
  return (
    <PopScope canPop={false} onPop={() => runAction(() => page.onBackPressed())}>
      <PrivateArea incognito={isIncognito}>
        <OpenPage page={page} place={place} />
      </PrivateArea>
      <Appearing shown={switcherOpen} className={styles.switcher}>
        <TrackedPage pageName="tabs">
          <TabSwitcher page={page} />
        </TrackedPage>
      </Appearing>
    </PopScope>
  );
}

/** All but the tab switcher. Its context becomes that of `page`: whatever opens from here has the same look. */
function OpenPage({ page, place }: { page: BrowserPageState; place: RefObject<UiContext | null> }) {
  const context = useUiContext();
  useLayoutEffect(() => {
    place.current = context;
  });
  useEffect(() => page.start(), [page]);
  useWindowFullscreen(page);
  useEscapeKey(page);
  usePagePrompts(page);

  const fullscreen = useValue(page.fullscreen);
  const isEditing = useSelected(page.editing, ({ value }) => value !== null);
  const isFinding = useSelected(page.find, ({ value }) => value !== null);
  // Without a mouse, typing brings up a keyboard, and every line above it counts.
  const isTyping = useSelected(page.homeTask, ({ value }) => value?.kind === "search" && !deviceFacts.value.hasMouse);
  const switcherOpen = useValue(page.switcherOpen);
  useReturnedFocus(switcherOpen);
  const secondTaps = useSecondTaps(false, !switcherOpen);
  const all = useRef<HTMLDivElement>(null);
  return (
    <div
      ref={all}
      className={`${styles.page} ${fullscreen ? styles.fullscreen : ""}`}
      inert={switcherOpen}
      {...secondTaps}
    >
      {!fullscreen && (isFinding ? <FindInPageBar page={page} /> : <TopBar page={page} area={all} />)}
      <div className={styles.middle}>
        <main className={styles.content} inert={isEditing}>
          <TickerMode enabled={!isEditing && !switcherOpen}>
            <CurrentPageView page={page} />
            <TabContent page={page} />
            <PageErrorOverlay page={page} />
          </TickerMode>
        </main>
        {isEditing && <AddressBarSuggestions page={page} />}
      </div>
      {!fullscreen && !isEditing && !isTyping && <BrowserToolbar page={page} />}
    </div>
  );
}

function CurrentPageView({ page }: { page: BrowserPageState }) {
  const { tab, showsNewTabPage } = useCurrentPage(page);
  const isEditing = useSelected(page.editing, ({ value }) => value !== null);
  const isFinding = useSelected(page.find, ({ value }) => value !== null);
  const view = useRef<HTMLDivElement>(null);
  const takesKeys = !isEditing && !isFinding && !showsNewTabPage;
  const hasKeyboard = useKeyboard();
  const secondTaps = useSecondTaps(false, !isEditing && !showsNewTabPage);
  useEffect(() => {
    // With a keyboard at hand, the keys after an address are for its page: they scroll it.
    if (!takesKeys || !(hasKeyboard.current || deviceFacts.value.hasMouse)) return;
    const frame = requestAnimationFrame(() => {
      if (document.activeElement === document.body)
        view.current?.querySelector("textarea")?.focus({ preventScroll: true });
    });
    return () => cancelAnimationFrame(frame);
  }, [takesKeys, hasKeyboard]);
  return (
    <div ref={view} className={styles.content} inert={showsNewTabPage} {...secondTaps}>
      <PageView tab={tab} />
    </div>
  );
}

/** Whether the last key was one of a real keyboard: those on the screen don't say where a key lies. */
function useKeyboard(): RefObject<boolean> {
  const isReal = useRef(false);
  useEffect(() => {
    const follow = ({ code }: KeyboardEvent) => {
      isReal.current = code !== "";
    };
    addEventListener("keydown", follow, true);
    return () => removeEventListener("keydown", follow, true);
  }, []);
  return isReal;
}

/** What had the focus before something covered the page has it again afterwards. */
function useReturnedFocus(covered: boolean): void {
  const before = useRef<Element | null>(null);
  useLayoutEffect(() => {
    if (covered) before.current = document.activeElement;
    else if (before.current instanceof HTMLElement) before.current.focus({ preventScroll: true });
    if (!covered) before.current = null;
  }, [covered]);
}

/** Handles Escape before the toolkit does, which would go back. Screens over the page keep the key for themselves. */
function useEscapeKey(page: BrowserPageState): void {
  const isInFront = useIsCurrentRoute();
  const fullscreen = useValue(page.fullscreen);
  useEffect(() => {
    if (!isInFront) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented || event.isComposing) return;
      event.preventDefault();
      if (fullscreen) event.stopPropagation();
      if (!event.repeat) runAction(() => page.onEscape());
    };
    // A web page has all keys for itself, but nobody may be caught in fullscreen.
    const options = { capture: fullscreen };
    document.addEventListener("keydown", onKeyDown, options);
    return () => document.removeEventListener("keydown", onKeyDown, options);
  }, [page, isInFront, fullscreen]);
}

/** The browser around the app has its own ways out of fullscreen, which the page must follow. */
function useWindowFullscreen(page: BrowserPageState): void {
  useEffect(() => {
    const follow = () => {
      if (!document.fullscreenElement && page.fullscreen.value) runAction(() => page.onBackPressed());
    };
    document.addEventListener("fullscreenchange", follow);
    return () => document.removeEventListener("fullscreenchange", follow);
  }, [page]);
}
