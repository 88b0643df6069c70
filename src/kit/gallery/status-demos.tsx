/*
 * Shows the views that stand in for content: a status panel, a notice panel and a view that
 * switches between load states. The first two report their button presses as toasts. The third has
 * no real loading behind it: its tabs set the state by hand, and the view is given flags derived
 * from that one number.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { glyphs } from "../glyphs.ts";
import { showToast } from "../overlays/toasts.tsx";
import { NLoadStateView } from "../shells/load-state-view.tsx";
import { NNoticePanel } from "../shells/notice-panel.tsx";
import { NBackdropScaffold, NPageScaffold } from "../shells/page-scaffold.tsx";
import { NSegmentedTabs } from "../shells/segmented-tabs.tsx";
import { NSkeleton } from "../shells/skeleton.tsx";
import { NStatusPanel } from "../shells/status-panel.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  "Status panel": () => <Status />,
  "Notice panel": () => <Notice />,
  "Load states": () => <LoadStates />,
};

function Status() {
  // The toasts need the context of the place they are shown from, and as a hook it has to be taken
  // here, not in the handlers.
  const context = useUiContext();
  return (
    <NPageScaffold title="Status panel">
      <NStatusPanel
        icon={glyphs.wifiOff}
        title="No connection"
        message="Check your network, then try again."
        detail="net::ERR_INTERNET_DISCONNECTED https://example.com/a/long/path"
        primaryLabel="Retry"
        onPrimary={() => showToast(context, "Retried")}
        secondaryLabel="Go back"
        onSecondary={() => showToast(context, "Went back")}
      />
    </NPageScaffold>
  );
}

function Notice() {
  const context = useUiContext();
  return (
    <NBackdropScaffold>
      <NNoticePanel
        title="Incognito"
        message="Pages you visit, searches and sign-ins here are all cleared when you close your incognito tabs."
        points={["No history", "No cookies kept", "No form data"]}
        actionLabel="New incognito tab"
        onAction={() => showToast(context, "Opened")}
      />
    </NBackdropScaffold>
  );
}

function LoadStates() {
  // The order is tied to the comparisons below: 0 sets loading, 1 the error and 2 empty. At 3 none
  // of them is set, which leaves the builder's skeletons to be shown.
  const states = ["Loading", "Error", "Empty", "Loaded"];
  // Starts at the error, so a retry can be tried at once. Retrying sets 0, and as nothing is
  // really loaded, the view stays in loading until another tab is chosen. Since the tabs read the
  // same number, they move along with the retry.
  const [state, setState] = useState(1);
  return (
    <NPageScaffold
      title="Load states"
      bottom={<NSegmentedTabs labels={states} selectedIndex={state} onChanged={setState} />}
    >
      <NLoadStateView
        loading={state === 0}
        error={state === 1 ? "The server can't be reached" : null}
        errorIcon={glyphs.cloudOff}
        retryHint="Tap to retry"
        onRetry={() => setState(0)}
        empty={state === 2}
        emptyIcon={glyphs.inbox}
        emptyText="No files here yet"
        builder={() => (
          <>
            {[48, 56, 72].map((height) => (
              <div key={height} style={{ height }}>
                <NSkeleton />
              </div>
            ))}
            <div>
              <NSkeleton />
            </div>
            <div style={{ width: 120, height: 90, margin: 16 }}>
              <NSkeleton block />
            </div>
          </>
        )}
      />
    </NPageScaffold>
  );
}
