import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { deviceFacts } from "../../../toolkit/device-facts.ts";
import { CLOSED_MS, DOUBLE_TAP_DISTANCE } from "../../../toolkit/second-taps.tsx";
import { useUiContext } from "../../../toolkit/ui-context.tsx";
import { useValue } from "../../../toolkit/use-value.ts";
import styles from "./native-page-view.module.css";
import type { NativePageViewProps } from "./native-page-view-props.ts";
import { pageTexts } from "./page-language.tsx";
import { SelectionTools } from "./selection-tools.tsx";
import { SuggestionList } from "./suggestion-list.tsx";
import { SurfaceController } from "./surface-controller.tsx";
import type { Cursor } from "./view-link.ts";
import type { FieldSuggestions, PageSelection } from "./view-messages.ts";

/**
 * The surface on which the engine shows a tab's page. Everything that a person does on it reaches the page, and
 * what the page's picture can't show (lists, pickers, menus) opens over it.
 */
export function NativePageView({ onCurrentChanged, dress }: NativePageViewProps) {
  const context = useUiContext();
  const isInSight = useValue(context.tickersEnabled);
  const { pixelRatio } = useValue(deviceFacts);
  const surface = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const lines = useRef<HTMLTextAreaElement>(null);
  const secret = useRef<HTMLInputElement>(null);
  const [controller, setController] = useState<SurfaceController | null>(null);
  const [{ cursor, title }, setCursor] = useState<Cursor>({ cursor: "default", title: "" });
  const [selection, setSelection] = useState<PageSelection | null>(null);
  const [suggestions, setSuggestions] = useState<FieldSuggestions | null>(null);
  const latest = useRef({ context, onCurrentChanged, dress });
  useEffect(() => {
    latest.current = { context, onCurrentChanged, dress };
  });

  useEffect(() => {
    const elements = {
      surface: surface.current!,
      canvas: canvas.current!,
      lines: lines.current!,
      secret: secret.current!,
    };
    const created = new SurfaceController(elements, () => latest.current.context, {
      cursor: setCursor,
      selection: setSelection,
      suggestions: setSuggestions,
      dress: (content) => latest.current.dress(content),
      current: (isCurrent) => latest.current.onCurrentChanged(isCurrent),
    });
    setController(created);
    return () => created.dispose();
  }, []);

  useEffect(() => {
    if (!controller) return;
    const place = () => controller.place(pixelRatio, isInSight && !document.hidden);
    const sizes = new ResizeObserver(place);
    sizes.observe(surface.current!);
    document.addEventListener("visibilitychange", place);
    return () => {
      sizes.disconnect();
      document.removeEventListener("visibilitychange", place);
    };
  }, [controller, isInSight, pixelRatio]);

  /** When and where something was last chosen that lay over the page: it closes at once. */
  const chosen = useRef({ time: Number.NEGATIVE_INFINITY, x: 0, y: 0 });
  const noteChoice = ({ target, timeStamp: time, clientX: x, clientY: y }: MouseEvent) => {
    if ((target as Element).closest("button")) chosen.current = { time, x, y };
  };
  const dropSecondTap = (event: PointerEvent) => {
    const { time, x, y } = chosen.current;
    const isNear = Math.hypot(event.clientX - x, event.clientY - y) < DOUBLE_TAP_DISTANCE;
    if (!isNear || event.timeStamp - time >= CLOSED_MS) return;
    event.stopPropagation();
    event.preventDefault();
  };

  const label = pageTexts().page;
  return (
    <div className={styles.view} onClickCapture={noteChoice}>
      <div
        ref={surface}
        className={styles.surface}
        style={{ cursor }}
        title={title || undefined}
        onPointerDownCapture={dropSecondTap}
      >
        <canvas ref={canvas} className={styles.picture} />
        <textarea
          ref={lines}
          className={styles.keyboard}
          aria-label={label}
          inputMode="none"
          rows={1}
          // The browser must not write down, for its next start, what is typed in web pages.
          autoComplete="off"
        />
        <input
          ref={secret}
          className={styles.keyboard}
          aria-label={label}
          type="password"
          tabIndex={-1}
          // The browser must not offer to keep the passwords of web pages as the app's own.
          autoComplete="one-time-code"
        />
      </div>
      {selection && controller && (
        <SelectionTools
          selection={selection}
          select={(input) => controller.select(input)}
          edit={(command) => void controller.edit(command)}
        />
      )}
      {suggestions && controller && (
        <SuggestionList
          // Other options begin anew: none of them is marked, and the first one is in sight.
          key={JSON.stringify(suggestions.options)}
          suggestions={suggestions}
          choose={(value) => controller.suggest(value)}
          takeKeys={(wants) => controller.takeKeys(wants)}
        />
      )}
    </div>
  );
}
