import { ValueNotifier } from "../../../../toolkit/change-notifier.ts";
import { logFailure, reportError } from "../../../../toolkit/error-reporter.ts";
import { useValue } from "../../../../toolkit/use-value.ts";
import { pageTexts } from "../page-language.tsx";
import type { ViewPlatform } from "../view-link.ts";
import type { Picker, PickerAnswer } from "../view-messages.ts";
import { showNotice } from "./notice.tsx";
import { type AskContext, openPicker } from "./open-picker.tsx";
import styles from "./pickers.module.css";

type FilePicker = Extract<Picker, { kind: "files" }>;

/** How much is copied at a time: little enough to show how far it is, and enough to be quick. */
const PIECE = 4 << 20;

/** Copying more than this takes a while, so the person sees how far it is. */
const MUCH = 16 << 20;

/** Lets the person choose files of their own and copies them to where the engine can give them to the page. */
export async function chooseFiles(
  context: AskContext,
  picker: FilePicker,
  withdrawn: AbortSignal,
): Promise<PickerAnswer | null> {
  const files = await choose(context, picker, withdrawn);
  if (files.length === 0) return null;
  const stop = new AbortController();
  withdrawn.addEventListener("abort", () => stop.abort());
  const total = files.reduce((sum, file) => sum + file.size, 0);
  const progress = new ValueNotifier(0);
  const shown =
    total > MUCH &&
    openPicker(context, pageTexts().copyingFiles, (finish) => (
      <CopyProgress progress={progress} cancel={() => finish(null)} />
    ));
  if (shown) void shown.answer.then(() => stop.abort());
  const folder = crypto.randomUUID();
  const path = `${context.platform.directories.temporary}/uploads/${folder}`;
  try {
    const names = await copyFiles(context.platform.files, path, files, stop.signal, (copied) => {
      progress.value += copied / total;
    });
    if (!stop.signal.aborted) return { kind: "files", folder, names };
    await context.platform.files.remove(path);
    return null;
  } catch (error) {
    reportError(error, "files for a page");
    // The disk may be full because of what was copied before the failure.
    logFailure(context.platform.files.remove(path), "copied files not removed: ");
    return showNotice(context, pageTexts().filesFailed, withdrawn);
  } finally {
    if (shown) shown.close();
  }
}

/**
 * Opens the browser's own chooser. That works only shortly after a press: when the last one is too long ago, a button
 * asks for another.
 */
async function choose(context: AskContext, picker: FilePicker, withdrawn: AbortSignal): Promise<File[]> {
  const input = document.createElement("input");
  input.type = "file";
  input.multiple = picker.multiple;
  input.accept = picker.accept;
  input.webkitdirectory = picker.directory;
  const chosen = new Promise<File[]>((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]));
    input.addEventListener("cancel", () => resolve([]));
    withdrawn.addEventListener("abort", () => resolve([]));
  });
  if (navigator.userActivation.isActive) {
    input.click();
    return chosen;
  }
  const { answer, close } = openPicker(context, "", () => (
    <button type="button" className={styles.row} onClick={() => input.click()}>
      {pageTexts().chooseFiles}
    </button>
  ));
  const files = await Promise.race([chosen, answer.then(() => [])]);
  close();
  return files;
}

/**
 * Copies the files into a folder, where no two get the same name. Answers their names, or that of the folder in which
 * they came.
 */
async function copyFiles(
  target: ViewPlatform["files"],
  folder: string,
  files: readonly File[],
  stop: AbortSignal,
  copied: (bytes: number) => void,
): Promise<string[]> {
  const names = new Set<string>();
  for (const file of files) {
    const place = file.webkitRelativePath;
    const path = place ? `${folder}/${place}` : await target.reserve(folder, file.name);
    for (let start = 0; (start === 0 || start < file.size) && !stop.aborted; start += PIECE) {
      const piece = new Uint8Array(await file.slice(start, start + PIECE).arrayBuffer());
      await target.append(path, piece);
      copied(piece.length);
    }
    names.add(path.slice(folder.length + 1).replace(/\/.*/, ""));
  }
  return [...names];
}

function CopyProgress({ progress, cancel }: { progress: ValueNotifier<number>; cancel: () => void }) {
  return (
    <>
      <progress className={styles.progress} value={useValue(progress)} max={1} />
      <div className={styles.actions}>
        <button type="button" onClick={cancel}>
          {pageTexts().cancel}
        </button>
      </div>
    </>
  );
}
