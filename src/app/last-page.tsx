import type { ReactNode } from "react";
import { normalizeLanguageTag, type UiLanguage } from "../base/language-tags.ts";
import styles from "./last-page.module.css";

/** Takes the place of the whole app when it can't run. It needs nothing that could be missing then. */
export function LastPage(props: {
  title: string;
  text: string;
  /** For whoever has to find out more. */
  detail?: string;
  button: string;
  onPressed: () => void;
  children?: ReactNode;
}) {
  return (
    <main className={styles.page} lang={lastLanguage()}>
      <h1>{props.title}</h1>
      <p>{props.text}</p>
      {props.detail && <code>{props.detail}</code>}
      <button type="button" onClick={props.onPressed}>
        {props.button}
      </button>
      {props.children}
    </main>
  );
}

/** The language in which the app has spoken until now. */
export function lastLanguage(): UiLanguage {
  return normalizeLanguageTag(document.documentElement.lang) ?? "en";
}
