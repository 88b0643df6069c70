/*
 * Shows a single tab under an address bar. The tab is created on mount with the launch address, if
 * there is one; addresses that the shell delivers later are loaded into the same tab, and
 * unmounting closes it. The bar follows the tab's state and keeps only unfinished typing for
 * itself.
 */
import { type FormEvent, useEffect, useState } from "react";
import type { BrowserTab } from "../browser/browser-tab.ts";
import { EngineHost } from "../browser/engine-host.ts";
import { PageView } from "../browser/page-view.tsx";
import { installAppShellHandler, setLaunchDrainHook, takeLaunchUrl } from "../platform/app-shell.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import { useValue } from "../toolkit/use-value.ts";
import styles from "./simple-browser.module.css";

/** One tab with an address field: enough to use the web until the browser page is there. */
export function SimpleBrowser() {
  const [tab, setTab] = useState<BrowserTab | null>(null);

  useEffect(() => {
    // Kept as a promise so that the hook and the cleanup can wait for a tab still being created.
    // Unmounting early therefore closes it too, once it exists.
    const opening = takeLaunchUrl().then((url) => EngineHost.instance.createTab({ url }));
    logFailure(opening.then(setTab), "first tab failed: ");
    // Set before the shell handler is installed, so that the handler finds the hook in place.
    setLaunchDrainHook(async () => {
      const url = await takeLaunchUrl();
      if (url !== null) await (await opening).loadUrl(url);
    });
    installAppShellHandler();
    return () =>
      logFailure(
        opening.then((opened) => opened.close()),
        "closing the tab failed: ",
      );
  }, []);

  return (
    <div className={styles.browser}>
      {tab ? <AddressBar tab={tab} /> : <div className={styles.bar} />}
      <div className={styles.page}>
        <PageView tab={tab} />
      </div>
    </div>
  );
}

function AddressBar({ tab }: { tab: BrowserTab }) {
  const { url, loading, canGoBack } = useValue(tab.state);
  const loadError = useValue(tab.loadError);
  // Null means nobody is typing and the field shows the tab's address. An emptied field is "" and
  // stays empty.
  const [typed, setTyped] = useState<string | null>(null);

  function open(event: FormEvent<HTMLFormElement>) {
    event.preventDefault();
    const text = (typed ?? url).trim();
    if (text === "") return;
    setTyped(null);
    logFailure(tab.loadUrl(/^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`), "loading failed: ");
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  }

  return (
    <form className={styles.bar} onSubmit={open}>
      <button type="button" aria-label="Back" disabled={!canGoBack} onClick={() => tab.goBack()}>
        ‹
      </button>
      <input
        aria-label="Address"
        placeholder="Type an address"
        inputMode="url"
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        value={typed ?? url}
        onChange={(event) => setTyped(event.target.value)}
        onFocus={(event) => event.target.select()}
      />
      <button
        type="button"
        aria-label={loading ? "Stop" : "Reload"}
        onClick={() => (loading ? tab.stopLoading() : tab.reload())}
      >
        {loading ? "×" : "↻"}
      </button>
      {loadError && <p role="alert">This page couldn't be loaded ({loadError.code}).</p>}
    </form>
  );
}
