/*
 * Opens a downloaded file with another app, or else in a tab of its own on a pushed page. showFile
 * guards the path while the opening is under way, showHere makes the tab and lets it load the
 * file, and FilePage draws it. The tab needs an owner that closes it: showHere does so when no
 * page is pushed, and after that the cleanup of FilePage's effect does.
 */
import { useEffect, useState } from "react";
import { isOpenableFromOutside } from "../addresses/page-kinds.ts";
import { pagesLocalizationsOf } from "../base/localizations.ts";
import { pageOpener } from "../base/page-opener.ts";
import { glyphs } from "../kit/glyphs.ts";
import { endToast } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { pushPage } from "../kit/shells/push-page.ts";
import { NStatusPanel } from "../kit/shells/status-panel.tsx";
import { openFile } from "../platform/app-shell.ts";
import { ThemeOfPlace } from "../theme/theme-provider.tsx";
import { debugPrint, errorText, logFailure } from "../toolkit/error-reporter.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import type { BrowserTab } from "./browser-tab.ts";
import { EngineHost } from "./engine-host.ts";
import { PageView } from "./page-view.tsx";

/** The files that are being opened: a second tap on one doesn't open it twice. */
const opening = new Set<string>();

export interface ShownFile {
  readonly filePath: string;
  /** Whether its links open in incognito. */
  readonly incognito: boolean;
}

/** Opens a downloaded file with another app or, where there is none for it, in this one; false when it can't be shown. */
export async function showFile(context: UiContext, file: ShownFile): Promise<boolean> {
  const path = file.filePath;
  // True here means that an earlier call is still at work on this path, not that the file is on
  // screen.
  if (opening.has(path)) return true;
  opening.add(path);
  try {
    return (await openFile(path)) || (await showHere(context, file));
  } finally {
    opening.delete(path);
  }
}

async function showHere(context: UiContext, file: ShownFile): Promise<boolean> {
  // This tab isn't among the browser's tabs, so neither history nor session know of it.
  const tab = await EngineHost.instance.createTab({ incognito: true });
  // A failure becomes false, so that the tab is still closed below instead of staying open unseen.
  const isShown = await tab.api.showFile(file.filePath).catch((error: unknown) => {
    debugPrint(`file not shown: ${errorText(error)}`);
    return false;
  });
  // The place may have gone while the file was loading. Then nothing is pushed and the tab is
  // closed, yet the result stays true, since the file could be shown.
  if (isShown && context.mounted) {
    const page = <FilePage file={file} tab={tab} />;
    endToast(context);
    void pushPage(context, { build: () => <ThemeOfPlace context={context}>{page}</ThemeOfPlace> });
  } else await tab.close();
  return isShown;
}

function FilePage({ file, tab }: { file: ShownFile; tab: BrowserTab }) {
  const { filePath, incognito } = file;
  const texts = pagesLocalizationsOf(useUiContext());
  const error = useValue(tab.loadError);
  // A crash reaches this page as an event, so it has to be kept here, beside the load error that
  // the tab holds itself.
  const [isCrashed, setIsCrashed] = useState(false);
  useEffect(() => {
    const { tabCrashes, newTabRequests } = EngineHost.instance;
    // Both events come for other tabs too, hence the comparisons with this one.
    const releases = [
      tabCrashes.listen((crashed) => crashed === tab && setIsCrashed(true)),
      // Links of a document.
      newTabRequests.listen(({ opener, url }) => {
        if (opener === tab && isOpenableFromOutside(url)) void pageOpener.current?.(url, false, incognito);
      }),
    ];
    // This also closes the tab, so the effect must not run again while the page is shown. Its
    // dependencies keep their values, as showHere builds the element once.
    return () => {
      for (const release of releases) release();
      logFailure(tab.close(), "file not closed: ");
    };
  }, [tab, incognito]);
  return (
    <NPageScaffold title={filePath.slice(filePath.lastIndexOf("/") + 1)}>
      {error || isCrashed ? (
        <NStatusPanel
          icon={glyphs.fileX}
          mood="surprised"
          title={texts.pick("打不开这个文件", "打不開這個檔案", "Couldn't open this file")}
        />
      ) : (
        <PageView tab={tab} />
      )}
    </NPageScaffold>
  );
}
