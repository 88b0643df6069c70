import { glyphs } from "../../glyphs.ts";
import { NIcon } from "../../icon.tsx";
import styles from "./search-field.module.css";

/** Filters the list below it while one types. With a new `key` it starts empty. */
export function NSearchField({ hint, onChanged }: { hint: string; onChanged: (text: string) => void }) {
  return (
    <label className={styles.field}>
      <NIcon glyph={glyphs.search} size={18} className={styles.icon} />
      <input
        type="search"
        aria-label={hint}
        placeholder={hint}
        enterKeyHint="search"
        autoComplete="off"
        onChange={(event) => onChanged(event.target.value)}
        // With the Escape key the browser empties the field. Only in an empty field it leads back.
        onKeyDown={(event) => event.key === "Escape" && event.currentTarget.value !== "" && event.stopPropagation()}
      />
    </label>
  );
}
