import { cursorPagedController } from "../kit/content/lists/cursor-paged-controller.ts";
import type { PagedListController } from "../kit/content/lists/paged-list-controller.ts";
import { ChangeNotifier } from "../toolkit/change-notifier.ts";
import type { MemberApi } from "./member-api.ts";
import type { MemberMessage } from "./member-records.ts";

/** More the server doesn't take at once. */
const MAX_DELETED = 200;

/** The member's messages, and which of them are chosen. */
export class MemberInbox extends ChangeNotifier {
  readonly messages: PagedListController<MemberMessage>;
  readonly #api: Pick<MemberApi, "messages" | "messageAction">;
  #selected: ReadonlySet<string> | null = null;

  constructor(api: Pick<MemberApi, "messages" | "messageAction">) {
    super();
    this.#api = api;
    this.messages = cursorPagedController((cursor) => api.messages(cursor));
    this.onDispose(() => this.messages.dispose());
  }

  /** Their ids, in the order in which they were chosen; null unless somebody is choosing. */
  get selected(): ReadonlySet<string> | null {
    return this.#selected;
  }

  startSelecting(...ids: readonly string[]): void {
    this.#select(new Set(ids));
  }

  endSelecting(): void {
    this.#select(null);
  }

  toggle(id: string): void {
    const ids = new Set(this.#selected);
    if (!ids.delete(id)) ids.add(id);
    this.#select(ids);
  }

  /** The unread dot goes at once. If the server isn't reached, the next list brings it back. */
  async markRead({ id, read }: MemberMessage): Promise<void> {
    if (read) return;
    this.#showRead((message) => message.id === id);
    await this.#api.messageAction("read", { ids: [id] });
  }

  async markAllRead(): Promise<void> {
    await this.#api.messageAction("read", { all: true });
    this.#showRead(() => true);
  }

  /** What could not be deleted stays, and stays chosen. */
  async deleteSelected(): Promise<void> {
    const ids = [...(this.#selected ?? [])];
    for (let start = 0; start < ids.length; start += MAX_DELETED) {
      const run = new Set(ids.slice(start, start + MAX_DELETED));
      await this.#api.messageAction("delete", { ids: [...run] });
      this.messages.replaceItems(this.messages.items.filter(({ id }) => !run.has(id)));
      if (this.#selected) this.#select(this.#selected.difference(run));
    }
    this.endSelecting();
  }

  #select(ids: ReadonlySet<string> | null): void {
    this.#selected = ids;
    this.notify();
  }

  #showRead(which: (message: MemberMessage) => boolean): void {
    const { items } = this.messages;
    this.messages.replaceItems(items.map((item) => (!item.read && which(item) ? { ...item, read: true } : item)));
  }
}
