import { driveLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NProgressBar } from "../../kit/content/rows/progress-bar.tsx";
import { controlLabelsOf } from "../../kit/control-labels.ts";
import { Dialog } from "../../kit/overlays/dialogs.tsx";
import { pushPopup } from "../../kit/overlays/popup.tsx";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { driveSizeLabel } from "../drive-file.ts";
import type { ShellServices } from "../shell-services.ts";
import styles from "./pick-files.module.css";
import type { UploadSource } from "./upload-source.ts";

/** Copying more bytes or more files than this takes a while, so its progress is shown. */
const MUCH = 64 * 1024 * 1024;
const MANY = 100;

/**
 * Lets the person choose files to upload, and copies them to where they can be sent from. None when they change their
 * mind. Must be called while a press is fresh, or the browser shows no chooser.
 */
export async function pickFiles(context: UiContext, { uploadCache }: ShellServices): Promise<readonly UploadSource[]> {
  const files = await chooseFiles();
  if (files.length === 0) return [];
  const total = files.reduce((sum, { size }) => sum + size, 0);
  await uploadCache.ensureRoom(total);
  const stop = new AbortController();
  const copied = new ValueNotifier(0);
  const closeProgress =
    total > MUCH || files.length > MANY ? showProgress(context, copied, total, () => stop.abort()) : () => {};
  const sources: UploadSource[] = [];
  const release = () => Promise.all(sources.map(({ path }) => uploadCache.release(path)));
  try {
    for (const file of files) {
      const path = await uploadCache.copy(file, stop.signal, (bytes) => {
        copied.value += bytes;
      });
      if (path === null) break;
      sources.push({ path, name: file.name, size: file.size, contentType: file.type || null });
    }
  } catch (error) {
    await release();
    throw error;
  } finally {
    closeProgress();
  }
  if (!stop.signal.aborted) return sources;
  await release();
  return [];
}

function chooseFiles(): Promise<readonly File[]> {
  const input = document.createElement("input");
  input.type = "file";
  input.multiple = true;
  return new Promise((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]));
    input.addEventListener("cancel", () => resolve([]));
    input.click();
  });
}

/** Shows how much has been copied. Answers what closes the dialog; when the person closes it, `cancel` is called. */
function showProgress(context: UiContext, copied: ValueNotifier<number>, total: number, cancel: () => void) {
  const navigator = context.rootNavigator;
  // A press beside it is a slip, and would cost minutes.
  const barrier = { color: "var(--dialog-barrier)", dismissible: false };
  const closed = pushPopup<void>(context, navigator, { barrier }, (close) => (
    <CopyProgress copied={copied} total={total} cancel={() => close()} />
  ));
  const route = navigator.routes.at(-1)!;
  let isOver = false;
  void closed.then(() => isOver || cancel());
  return () => {
    isOver = true;
    navigator.remove(route);
  };
}

function CopyProgress(props: { copied: ValueNotifier<number>; total: number; cancel: () => void }) {
  const { copied, total, cancel } = props;
  const context = useUiContext();
  const title = driveLocalizationsOf(context).pick("正在准备上传", "Getting ready to upload");
  const done = useValue(copied);
  return (
    <Dialog
      title={title}
      isForm
      actions={<NActionButton label={controlLabelsOf(context).cancel} textOnly size="compact" onPressed={cancel} />}
    >
      <p className={styles.amount}>
        {driveSizeLabel(done)} / {driveSizeLabel(total)}
      </p>
      <NProgressBar value={done / total} label={title} />
    </Dialog>
  );
}
