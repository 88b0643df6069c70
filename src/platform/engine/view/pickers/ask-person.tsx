/*
 * Turns a page's request for input into something the person can answer, and passes that answer
 * back as a promise. Files go to their own chooser together with the abort signal. Every other
 * kind shares one opener, whose `close` hangs on the signal, so that a withdrawn request also
 * closes what it opened.
 */
import type { Picker, PickerAnswer } from "../view-messages.ts";
import { ColorPicker } from "./color-picker.tsx";
import { DateTimePicker } from "./date-time-picker.tsx";
import { chooseFiles } from "./file-chooser.tsx";
import { type AskContext, openPicker } from "./open-picker.tsx";
import { OptionList } from "./option-list.tsx";
import { entriesOf, PageMenuList } from "./page-menu-list.tsx";

/** Asks the person for the page; null when nothing was chosen or the page doesn't want it any more. */
export async function askPerson(
  context: AskContext,
  picker: Picker,
  withdrawn: AbortSignal,
): Promise<PickerAnswer | null> {
  if (picker.kind === "files") return chooseFiles(context, picker, withdrawn);
  // An empty list would leave nothing to choose, so it counts as no choice at once.
  if (picker.kind === "menu" && entriesOf(picker).length === 0) return null;
  const { answer, close } = openPicker(context, picker.kind === "menu" ? "" : picker.label, (finish) => {
    if (picker.kind === "options") return <OptionList picker={picker} finish={finish} />;
    if (picker.kind === "menu") return <PageMenuList menu={picker} finish={finish} />;
    if (picker.kind === "color") return <ColorPicker picker={picker} finish={finish} />;
    // Only the kinds for dates and times are left here; a new kind needs its own check above.
    return <DateTimePicker picker={picker} finish={finish} />;
  });
  withdrawn.addEventListener("abort", close);
  return answer;
}
