/*
 * Keeps the typed text in local state and sends each change to the current tab, which does the
 * searching. Results come back another way: the counts are read from `page.find`, and they decide
 * whether Enter and the two arrow buttons do anything. Closing is left to the page, which owns
 * that state.
 */
import { useEffect, useRef, useState } from "react";
import { appLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { runAction } from "../kit/press.tsx";
import { NBarSurface } from "../kit/shells/selection-bar.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import type { BrowserPageState } from "./browser-page-state.ts";
import styles from "./find-in-page-bar.module.css";

/** Searches the current page while one types; it stands in place of the address bar. */
export function FindInPageBar({ page }: { page: BrowserPageState }) {
  const texts = appLocalizationsOf(useUiContext());
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState("");
  // Runs once, after the first render. The input is rendered unconditionally, so the ref is set by
  // then.
  useEffect(() => field.current!.focus(), []);

  // Without a result the counter reads 0/0, and stepping is off.
  const matches = useValue(page.find) ?? { active: 0, total: 0 };
  const { current } = page.tabs;
  // Searched again when a page has loaded: that has other matches.
  useEffect(
    () => current?.pageLoads.listen(() => query !== "" && runAction(() => current.find(query))),
    [current, query],
  );

  // Makes a handler for one direction, shared by the buttons and Enter.
  const step = (forward: boolean) => () => current?.findNext({ forward });
  const hint = texts.pick("在页面中查找", "Find in page");
  const canStep = matches.total > 0;
  return (
    <NBarSurface atTop>
      <search className={styles.bar}>
        <input
          ref={field}
          className={styles.field}
          type="text"
          aria-label={hint}
          placeholder={hint}
          enterKeyHint="search"
          autoComplete="off"
          autoCorrect="off"
          autoCapitalize="none"
          spellCheck={false}
          value={query}
          onChange={({ target: { value } }) => {
            setQuery(value);
            // Takes `value` from the event, as `query` still holds the previous text until the
            // next render. An emptied field clears the search instead of looking for "".
            runAction(() => (value === "" ? current?.clearFind() : current?.find(value)));
          }}
          onKeyDown={(event) => {
            // Enter during composition belongs to the input method, so it must not step.
            if (event.key !== "Enter" || event.nativeEvent.isComposing || !canStep) return;
            runAction(step(!event.shiftKey));
          }}
        />
        <output className={styles.count}>{`${matches.active}/${matches.total}`}</output>
        <NToolbarButton
          icon={glyphs.chevronUp}
          label={texts.pick("上一个", "Previous")}
          onPressed={canStep ? step(false) : null}
        />
        <NToolbarButton
          icon={glyphs.chevronDown}
          label={texts.pick("下一个", "Next")}
          onPressed={canStep ? step(true) : null}
        />
        <NToolbarButton
          icon={glyphs.x}
          label={texts.pick("关闭查找", "Close find")}
          onPressed={() => page.closeFindInPage()}
        />
      </search>
    </NBarSurface>
  );
}
