/*
 * Shows toasts in two settings: a page with a bar at its lower edge, and a second one without it,
 * which is pushed from the first. Buttons show toasts through the `UiContext` of their page. The
 * second page also draws `NToastView` directly in its content, so the looks stay visible side by
 * side.
 */
import { type ReactNode, useState } from "react";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NBottomBar } from "../overlays/bottom-bar.tsx";
import { type NToastTone, NToastView, showToast, toastPresenterOf } from "../overlays/toasts.tsx";
import { DemoPage, State } from "./demo-page.tsx";

/**
 * Calling this entry only creates an element. The hooks of `Toasts` run later, when React renders
 * it as a component of its own.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = { Toasts: () => <Toasts /> };

/**
 * The type accepts a list that lacks a tone, so a new tone has to be added here by hand to appear
 * on both pages.
 */
const tones: readonly NToastTone[] = ["normal", "success", "warning", "error"];

function Toasts() {
  const context = useUiContext();
  const [undone, setUndone] = useState(0);
  // Counts from the latest state, not from the render that made this object: two toasts shown
  // while the count is 0 lead to 2 when both are undone, where `undone + 1` would give 1 twice.
  const undo = { label: "Undo", onPressed: () => setUndone((count) => count + 1) };
  const openPage = () => context.navigator.push({ build: () => <PageWithoutBar /> });
  return (
    <>
      <DemoPage title="Toasts">
        <State name="Show">
          {tones.map((tone) => (
            <NActionButton
              key={tone}
              label={tone}
              size="compact"
              onPressed={() => showToast(context, `A ${tone} toast`, { tone })}
            />
          ))}
          <NActionButton
            label="With an action"
            size="compact"
            onPressed={() => showToast(context, "3 records removed", { action: undo })}
          />
          <NActionButton
            label="With a mood"
            size="compact"
            onPressed={() => toastPresenterOf(context).show("Bookmark added", { mood: "proud" })}
          />
          <NActionButton label="Page without a bar" size="compact" onPressed={() => void openPage()} />
          <output>{undone}</output>
        </State>
      </DemoPage>
      <div style={{ position: "absolute", inset: "auto 0 0" }}>
        <NBottomBar>
          <div style={{ height: 80, background: "var(--n-bar-color)" }} data-testid="bar" />
        </NBottomBar>
      </div>
    </>
  );
}

function PageWithoutBar() {
  const context = useUiContext();
  return (
    <DemoPage title="Without a bar">
      <State name="Looks" wide>
        <NActionButton label="Show one" onPressed={() => showToast(context, "Down here")} />
        {tones.map((tone) => (
          <NToastView key={tone} message={`This is what ${tone} looks like`} tone={tone} />
        ))}
        <NToastView
          message="A longer message, which goes over more than one line and has something to do"
          tone="normal"
          action={{ label: "Do it", onPressed: () => {} }}
        />
      </State>
    </DemoPage>
  );
}
