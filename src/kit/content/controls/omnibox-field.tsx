import { type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { NSpinner } from "../../art/spinner.tsx";
import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import { Ink } from "../../ink.tsx";
import { type PressAction, runAction, usePress } from "../../press.tsx";
import styles from "./omnibox-field.module.css";

/**
 * Where addresses and questions are typed.
 *
 * At rest it can show a short text instead, such as the page's host; a tap on it brings up the whole text,
 * selected, so that typing replaces it. While it has the focus, the owner's text doesn't disturb the typing.
 */
export function OmniboxField(props: {
  text: string;
  hint: string;
  /** What is shown at rest in place of the text. */
  display?: string | null;
  /** Whether the end of a text that is too long stays in sight: the end of a host tells who owns it. */
  showsEnd?: boolean;
  secure?: boolean;
  busy?: boolean;
  busyLabel?: string;
  /** Stands before the lock or search icon at rest, such as a button. It may turn out to show nothing. */
  leading?: ReactNode;
  /** Stands at its end at rest, such as a button. */
  trailing?: ReactNode;
  keyboard?: "text" | "url";
  autofocus?: boolean;
  /** Without frame and icons, for a header that has its own look. */
  flat?: boolean;
  semanticLabel?: string;
  /**
   * An element that belongs to the field, such as suggestions. While the focus is in it, the field counts as focused.
   */
  area?: RefObject<HTMLElement | null>;
  onChanged?: (text: string) => void;
  onSubmitted?: (text: string) => unknown;
  onFocusChange?: (focused: boolean) => void;
  onLongPress?: PressAction;
}) {
  const { text, hint, display, flat = false, semanticLabel = hint, onFocusChange } = props;
  const input = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState(text);
  const [ownersText, setOwnersText] = useState(text);
  const [editing, setEditing] = useState(false);
  const [focused, setFocused] = useState(false);
  if (!focused && ownersText !== text) {
    setOwnersText(text);
    setTyped(text);
  }

  const reportFocus = useRef(onFocusChange);
  useLayoutEffect(() => {
    reportFocus.current = onFocusChange;
  });
  const hadFocus = useRef(false);
  const changeFocus = (focus: boolean) => {
    hadFocus.current = focus;
    setFocused(focus);
    if (!focus) setEditing(false);
    onFocusChange?.(focus);
  };
  useEffect(
    () => () => {
      if (hadFocus.current) reportFocus.current?.(false);
      hadFocus.current = false;
    },
    [],
  );

  const leaveTo = (next: EventTarget | null) => {
    if (!hadFocus.current || next === input.current) return;
    if (next && props.area?.current?.contains(next as Element)) {
      next.addEventListener("blur", (event) => leaveTo((event as FocusEvent).relatedTarget), { once: true });
    } else changeFocus(false);
  };

  const startEditing = () => {
    // A phone opens its keyboard only for a focus that comes with the tap itself.
    flushSync(() => {
      setTyped(text);
      setEditing(true);
    });
    input.current?.focus();
  };
  const press = usePress({ onTap: startEditing, onLongPress: props.onLongPress });
  press["aria-label"] = `${semanticLabel}: ${display}`;
  const rests = !editing && !focused && Boolean(display) && text !== "";
  const fresh = useRef(false);
  return (
    <div className={`${styles.omnibox} ${flat ? styles.flat : ""}`}>
      {!flat && !focused && <span className={styles.before}>{props.leading}</span>}
      {!flat && <span className={styles.leading}>{leadingPart(props, focused)}</span>}
      <input
        ref={input}
        hidden={rests}
        value={typed}
        placeholder={hint}
        aria-label={semanticLabel}
        type="text"
        inputMode={props.keyboard ?? "text"}
        enterKeyHint="go"
        autoComplete="off"
        autoCorrect="off"
        autoCapitalize="none"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the search page is there to be typed into.
        autoFocus={props.autofocus}
        onChange={(event) => {
          setTyped(event.target.value);
          props.onChanged?.(event.target.value);
        }}
        onFocus={(event) => {
          // The focus comes back from `area`: the person goes on typing.
          if (hadFocus.current) return;
          event.currentTarget.select();
          fresh.current = true;
          changeFocus(true);
        }}
        onClick={(event) => {
          // The click that gave the field its focus has put the cursor somewhere and ended the selection.
          if (fresh.current && event.currentTarget.selectionStart === event.currentTarget.selectionEnd) {
            event.currentTarget.select();
          }
          fresh.current = false;
        }}
        onBlur={(event) => leaveTo(event.relatedTarget)}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          const { value } = event.currentTarget;
          runAction(() => props.onSubmitted?.(value));
          event.currentTarget.blur();
        }}
      />
      {rests && (
        <div {...press} className={`${styles.display} ${props.showsEnd ? styles.showsEnd : ""}`}>
          <Ink />
          <bdi dir="ltr">{display}</bdi>
        </div>
      )}
      {!focused && <span className={styles.trailing}>{props.trailing}</span>}
    </div>
  );
}

function leadingPart(props: Parameters<typeof OmniboxField>[0], focused: boolean): ReactNode {
  if (!focused && props.busy) return <NSpinner size={14} label={props.busyLabel} />;
  return <NIcon glyph={!focused && props.secure ? glyphs.lock : glyphs.search} />;
}
