import type { PlayRequest } from "../player/play-request.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { UiContext } from "../toolkit/ui-context.ts";

/** A tap on a file that is on its way to be shown. */
export interface FileOpening {
  /** For a film or song it is unmounted as soon as the person goes elsewhere: nobody is fetched back to it. */
  readonly context: UiContext;
  /** Null for what doesn't play. */
  readonly request: PlayRequest | null;
}

/** The files of the drive that are being opened, by their ids. */
class FileOpenings extends ChangeNotifier {
  readonly #openings = new Map<string, FileOpening>();
  /** The openings that the server has answered. */
  readonly #answered = new WeakSet<FileOpening>();

  /** Whether somebody who has tapped the file waits for it: its picture tells them that it is on its way. */
  isAwaited(id: string): boolean {
    const opening = this.#openings.get(id);
    return Boolean(opening?.context.mounted && !opening.request?.isOvertaken && !this.#answered.has(opening));
  }

  /** Whether the file is being opened already: a second tap on it is only impatience. */
  renew(id: string): boolean {
    const opening = this.#openings.get(id);
    if (!opening?.context.mounted) return false;
    opening.request?.renew();
    this.notify();
    return true;
  }

  begin(id: string, opening: FileOpening): void {
    this.#openings.set(id, opening);
    this.notify();
  }

  onAnswered(opening: FileOpening): void {
    this.#answered.add(opening);
    this.notify();
  }

  end(id: string, opening: FileOpening): void {
    // The file may have been tapped again meanwhile, on another screen.
    if (this.#openings.get(id) === opening) this.#openings.delete(id);
    this.notify();
  }
}

export const fileOpenings = new FileOpenings();
