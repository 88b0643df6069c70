/*
 * Opens dialogs, prompts and sheets, and shows what they answered. Dialogs and Sheets are lists of
 * named functions handed to one shared page, which calls the function of the pressed button with
 * its context and prints the result of the promise. In the sheets the content gets a close
 * function, and what it passes to that function is the answer. Switches stands apart: it opens
 * nothing and ties several controls to one value.
 */
import { type ReactNode, useState } from "react";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NCheckRow } from "../content/controls/check-row.tsx";
import { Switch } from "../content/controls/switch.tsx";
import { NTextField } from "../content/controls/text-field.tsx";
import { NListTile } from "../content/rows/list-tile.tsx";
import { showConfirmDialog, showMessageDialog } from "../overlays/dialogs.tsx";
import { showDraggableSheet } from "../overlays/draggable-sheet.tsx";
import type { PopupBuilder } from "../overlays/popup.tsx";
import { type PromptField, promptForText, promptForTexts } from "../overlays/prompts.tsx";
import { showAdaptiveSheet } from "../overlays/sheets.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Dialogs: () => <Dialogs />,
  Sheets: () => <Sheets />,
  Switches: () => <Switches />,
};

/**
 * The name serves as button label and as React key, so it must be unique on its page. The answer
 * may be of any type, as it is just printed.
 */
type Show = [name: string, show: (context: UiContext) => Promise<unknown>];

/** Buttons that each show something, and what it answered. */
function Overlays(props: { title: string; shows: readonly Show[] }) {
  const context = useUiContext();
  const [answer, setAnswer] = useState("");
  return (
    <DemoPage title={props.title}>
      <State name="Show" wide>
        {props.shows.map(([name, show]) => (
          <NActionButton
            key={name}
            label={name}
            onPressed={() => {
              // Cleared before the overlay opens, so the answer of the one before can't be taken
              // for the new one.
              setAnswer("");
              // JSON keeps answers apart that would look alike as plain text: the string "yes" is
              // printed in quotes, and null as null. For undefined JSON.stringify returns
              // undefined, which is where "nothing" comes in.
              void show(context).then((result) => setAnswer(`Answer: ${JSON.stringify(result) ?? "nothing"}`));
            }}
          />
        ))}
      </State>
      <State name="Answer">
        <output>{answer}</output>
      </State>
    </DemoPage>
  );
}

/**
 * Used as it is and also repeated 99 times, to see how a dialog copes with text far taller than
 * the screen.
 */
const question = "The downloaded files stay on your device. This can't be undone.";

function Dialogs() {
  return (
    <Overlays
      title="Dialogs"
      shows={[
        ["Message", (context) => showMessageDialog(context, "The page says:\nHello", "example.com")],
        ["Question", (context) => showConfirmDialog(context, question)],
        ["Long question", (context) => showConfirmDialog(context, question.repeat(99), { title: "Clear the list?" })],
        [
          "Named question",
          (context) =>
            showConfirmDialog(context, question, {
              title: "Clear the list?",
              confirmLabel: "Clear",
              cancelLabel: "Keep",
            }),
        ],
        [
          "Countdown",
          (context) =>
            showConfirmDialog(context, "All your data will be gone.", {
              title: "Delete account?",
              confirmLabel: "Delete account",
              countdownSeconds: 2,
              // Builds the label from the number it is handed, so 2 reads "Available in 2s".
              countingLabel: (seconds) => `Available in ${seconds}s`,
            }),
        ],
        [
          "One text",
          (context) => promptForText(context, "Name of the folder", "New folder", { initialText: "Untitled" }),
        ],
        ["Two texts", (context) => promptForTexts(context, site, "Add site", { validator: checkSite })],
      ]}
    />
  );
}

/**
 * The order matters: checkSite takes the address by its position, the second, and not by its
 * label.
 */
const site: readonly PromptField[] = [
  { label: "Name", initialText: "Nimbrel" },
  { label: "Address", initialText: "", keyboard: "url" },
];

/**
 * Answers null to accept the texts, or the message to show. The first text, the name, is skipped,
 * so a site without a name passes.
 */
async function checkSite([, address]: readonly string[]): Promise<string | null> {
  return address ? null : "Enter an address";
}

/**
 * "Must be answered" turns off dismissal, so its content has to offer a way out itself: the button
 * that closes with "yes". "Tall" calls the builder from options directly, to put the same rows
 * inside a padded page.
 */
function Sheets() {
  return (
    <Overlays
      title="Sheets"
      shows={[
        ["Options", (context) => showAdaptiveSheet(context, options(3), "Pick an item")],
        ["Long list", (context) => showAdaptiveSheet(context, options(40), "Pick one of many items")],
        ["Form", (context) => showAdaptiveSheet<string>(context, (close) => <Form close={close} />, "Rename")],
        [
          "Must be answered",
          (context) =>
            showAdaptiveSheet<string>(
              context,
              (close) => <NActionButton label="I am of age" filled onPressed={() => close("yes")} />,
              "Are you of age?",
              { dismissible: false },
            ),
        ],
        [
          "Tall",
          (context) =>
            showDraggableSheet<string>(context, (close) => (
              <div className="page" style={{ background: "none", paddingBlockStart: 24 }}>
                {options(40)(close)}
              </div>
            )),
        ],
      ]}
    />
  );
}

/**
 * Works in two steps: the texts are made here once, and the returned function builds the rows when
 * a sheet supplies its close function. With a count of 3 the answer is one of "Item 1" to "Item
 * 3".
 */
function options(count: number): PopupBuilder<string> {
  const items = Array.from({ length: count }, (_, i) => `Item ${i + 1}`);
  return (close) => items.map((item) => <NListTile key={item} title={item} onTap={() => close(item)} />);
}

function Form({ close }: { close: (text: string) => void }) {
  // Kept in state so that the field has the same notifier at every render. One made anew in the
  // function body would lose the typed text as soon as "More lines" renders the form again. Save
  // reads its value at the press, so typing needn't render the form.
  const [text] = useState(() => new ValueNotifier(""));
  const [lines, setLines] = useState(0);
  return (
    <div style={{ display: "grid", gap: 12 }}>
      <NTextField controller={text} label="New name" />
      <NActionButton label="More lines" onPressed={() => setLines(lines + 12)} />
      {Array.from({ length: lines }, (_, i) => `Line ${i + 1}`).map((line) => (
        <span key={line}>{line}</span>
      ))}
      <NActionButton label="Save" filled onPressed={() => close(text.value)} />
    </div>
  );
}

function Switches() {
  // One value drives the first switch, its opposite and the first row. The opposite inverts both
  // ways: while this is true it shows off, and turning it on reports true, which is stored as
  // false. The disabled controls have fixed values and don't follow it.
  const [on, setOn] = useState(true);
  return (
    <DemoPage title="Switches">
      <State name="Switches">
        <Switch label="Wi-Fi only" value={on} onChanged={setOn} />
        <Switch label="The opposite" value={!on} onChanged={(value) => setOn(!value)} />
        <Switch label="Disabled" value enabled={false} onChanged={setOn} />
        <Switch label="Disabled and off" value={false} enabled={false} onChanged={setOn} />
      </State>
      <State name="Rows" wide>
        <NCheckRow label="I have read and understood the above" value={on} onChanged={setOn} />
        <NCheckRow
          label="I have written down the user name and password, and can't toggle this"
          value
          onChanged={null}
        />
      </State>
    </DemoPage>
  );
}
