/*
 * Shows sign-in names and passwords as rows that can be read, told apart and copied.
 * `CredentialList` frames the rows of one account, and `CredentialRow` holds the one piece of
 * state, whether its value is visible. Copying takes the value from the props, so it works while
 * the value is still hidden.
 */
import { useState } from "react";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import type { NHue } from "../brand/brand-palette.ts";
import { NIconTile } from "../kit/content/rows/icon-tile.tsx";
import type { Glyph } from "../kit/glyphs.ts";
import { showToast } from "../kit/overlays/toasts.tsx";
import { writeClipboard } from "../platform/engine/view/app-clipboard.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import type { Credentials } from "./account-manager.ts";
import { accountText } from "./account-texts.ts";
import styles from "./credential-row.module.css";
import { QuietButton } from "./quiet-button.tsx";

/** What one signs in with, framed. A `secret` password stays hidden at first. */
export function CredentialList({ account, secret }: { account: Credentials; secret: boolean }) {
  const texts = pagesLocalizationsOf(useUiContext());
  // An account without a username gets the password row alone. `secret` applies to the password;
  // the name is shown at once.
  return (
    <div className={styles.list}>
      {account.username && <CredentialRow value={account.username} label={accountText(texts, "username")} />}
      <CredentialRow value={account.password} label={accountText(texts, "password")} secret={secret} />
    </div>
  );
}

/**
 * A name or password to be copied, or written down: nobody shall take an l for a 1. One that is `secret` stays
 * hidden until the person wants to see it.
 */
export function CredentialRow(props: { value: string; label: string; secret?: boolean; icon?: Glyph; hue?: NHue }) {
  const { value, label, secret = false, icon, hue } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // `secret` counts only when the row is first mounted. Nothing sets this back to false, so a
  // value once shown stays visible until the row is unmounted.
  const [visible, setVisible] = useState(!secret);

  async function copy() {
    await writeClipboard({ text: value, html: "" });
    // Reached only once the clipboard write has succeeded, so the toast never announces a copy
    // that failed.
    showToast(context, accountText(texts, "copied"));
  }
  // Splitting with a capturing group keeps the digits, which land at the odd indexes: "ab12c3"
  // gives "ab", "12", "c", "3" and an empty end, and "12ab" starts with an empty part. The odd
  // ones are set in bold. A hidden value is drawn as 24 dots whatever its length, so the dots
  // don't tell how long it is.
  return (
    <div className={`${styles.row} ${icon ? "n-text-after-tile" : ""}`}>
      {icon && <NIconTile icon={icon} hue={hue} />}
      <div className={styles.texts}>
        {visible ? (
          <span className={styles.value}>
            {value.split(/(\d+)/).map((part, i) =>
              i % 2 === 0 ? (
                part
              ) : (
                // biome-ignore lint/suspicious/noArrayIndexKey: the parts never change.
                <b key={i} className={styles.digits}>
                  {part}
                </b>
              ),
            )}
          </span>
        ) : (
          <span className={styles.hidden} aria-hidden="true">
            {"•".repeat(24)}
          </span>
        )}
        <span className={styles.label}>{label}</span>
      </div>
      {!visible && (
        <QuietButton accent label={accountText(texts, "show")} subject={label} onPressed={() => setVisible(true)} />
      )}
      <QuietButton accent label={accountText(texts, "copy")} subject={label} onPressed={copy} />
    </div>
  );
}
