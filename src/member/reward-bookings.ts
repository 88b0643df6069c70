import { ApiException } from "../backend/api-exception.ts";
import { newRequestId } from "../backend/request-ids.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import { outcomeUnknown } from "./bridge-errors.ts";

/** The key of one thing that a person does: by it the server books that once, however often it is asked to. */
export class IdempotencyKeyHolder {
  #key: string | null = null;

  /** The same key until `settle` drops it. */
  get current(): string {
    this.#key ??= newRequestId();
    return this.#key;
  }

  /** Drops the key, unless the server may have booked it despite the error: then the next try needs the same key. */
  settle(error: unknown = null): void {
    const isOpen = error !== null && !(error instanceof ApiException && !outcomeUnknown(error));
    if (!isOpen) this.#key = null;
  }
}

/** Books rewards, one at a time and each once. */
export class RewardBookings {
  readonly isBusy = new ValueNotifier(false);
  readonly #keys = new Map<string, IdempotencyKeyHolder>();

  /** `what` names the reward. Null while another one is being booked: nothing was sent then. */
  async book<T>(what: string, send: (key: string) => Promise<T>): Promise<T | null> {
    if (this.isBusy.value) return null;
    this.isBusy.value = true;
    const key = this.#keys.getOrInsertComputed(what, () => new IdempotencyKeyHolder());
    try {
      const result = await send(key.current);
      key.settle();
      return result;
    } catch (error) {
      key.settle(error);
      throw error;
    } finally {
      this.isBusy.value = false;
    }
  }
}
