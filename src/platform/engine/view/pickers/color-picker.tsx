/*
 * Lets a color be chosen from swatches, with three sliders or as a typed code, all of which set
 * one state in hue, saturation and brightness. The code shown and the answer sent are both derived
 * from that state. Keeping it in this form lets the hue survive while the color is grey or black,
 * which a code couldn't express.
 */
import { useRef, useState } from "react";
import { pageTexts } from "../page-language.tsx";
import type { Picker } from "../view-messages.ts";
import { formatColor, type Hsv, parseColor } from "./color-values.ts";
import type { Finish } from "./open-picker.tsx";
import styles from "./pickers.module.css";

/**
 * Offered when the page has no usable suggestions. Each must have the form "#rrggbb", since a
 * click parses it without a check.
 */
const common = [
  "#000000",
  "#5f6368",
  "#bdc1c6",
  "#ffffff",
  "#d93025",
  "#e8710a",
  "#f9ab00",
  "#188038",
  "#12b5cb",
  "#1a73e8",
  "#1b3a8f",
  "#9334e6",
  "#d01884",
  "#795548",
];

export function ColorPicker({ picker, finish }: { picker: Extract<Picker, { kind: "color" }>; finish: Finish }) {
  const texts = pageTexts();
  // A value that can't be read begins as black.
  const [color, setColor] = useState<Hsv>(() => parseColor(picker.value) ?? { hue: 0, saturation: 0, value: 0 });
  // The text as typed, even if incomplete; null lets the field show the color's own code.
  const [typed, setTyped] = useState<string | null>(null);
  // The color from before a slider was touched, to go back to if the touch turns out to be
  // scrolling.
  const untouched = useRef(color);
  const code = formatColor(color);
  // What doesn't parse is dropped here, so the swatches can rely on a color.
  const suggestions = picker.suggestions.filter((suggestion) => parseColor(suggestion));

  function change(changes: Partial<Hsv>) {
    setColor({ ...color, ...changes });
    // Otherwise the field would go on showing the old text beside the new color.
    setTyped(null);
  }

  // `track` lists the gradient's colors from left to right. Hue ends at 359, because 360 would be
  // the same red as 0.
  const slider = (label: string, part: keyof Hsv, max: number, track: string) => (
    <label className={styles.slider}>
      <span>{label}</span>
      <input
        type="range"
        min={0}
        max={max}
        value={color[part]}
        style={{ background: `linear-gradient(to right, ${track})` }}
        onChange={(event) => change({ [part]: Number(event.target.value) })}
        onPointerDown={() => {
          untouched.current = color;
        }}
        // The finger scrolls, and has only begun on the slider.
        onPointerCancel={() => setColor(untouched.current)}
      />
    </label>
  );

  return (
    <>
      <div className={styles.colors}>
        {(suggestions.length > 0 ? suggestions : common).map((suggestion) => (
          <button
            key={suggestion}
            type="button"
            aria-label={suggestion}
            aria-pressed={suggestion.toLowerCase() === code}
            style={{ background: suggestion }}
            onClick={() => change(parseColor(suggestion)!)}
          />
        ))}
      </div>
      {slider(texts.hue, "hue", 359, "red, yellow, lime, cyan, blue, magenta, red")}
      {slider(
        texts.saturation,
        "saturation",
        100,
        `${formatColor({ ...color, saturation: 0 })}, ${formatColor({ ...color, saturation: 100 })}`,
      )}
      {slider(texts.brightness, "value", 100, `#000, ${formatColor({ ...color, value: 100 })}`)}
      <div className={styles.colorCode}>
        <span style={{ background: code }} />
        <input
          aria-label={texts.colorCode}
          value={typed ?? code}
          maxLength={7}
          spellCheck={false}
          onChange={(event) => {
            // While "#12" stands in the field nothing parses: the text stays, and the color
            // remains the last complete one.
            const parsed = parseColor(event.target.value);
            if (parsed) setColor(parsed);
            setTyped(event.target.value);
          }}
        />
      </div>
      <div className={styles.actions}>
        <button type="button" onClick={() => finish(null)}>
          {texts.cancel}
        </button>
        <button type="button" onClick={() => finish({ kind: "value", value: code })}>
          {texts.done}
        </button>
      </div>
    </>
  );
}
