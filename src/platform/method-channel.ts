import type { Messenger } from "./messenger.ts";
import { MissingHandlerError, PlatformCallError } from "./platform-call-error.ts";
import { MessageReader, MessageWriter, type StandardCodec } from "./standard-codec.ts";

export type MethodHandler = (method: string, argument: unknown) => unknown;

/**
 * Calls by method name over one channel.
 *
 * A call is the name and one argument value. A reply is 0 and the result, or 1 and the error's code,
 * message and details, or nothing at all when no handler knows the method.
 */
export class MethodChannel {
  readonly name: string;
  readonly #messenger: Messenger;
  readonly #codec: StandardCodec;

  constructor(messenger: Messenger, name: string, codec: StandardCodec) {
    this.#messenger = messenger;
    this.name = name;
    this.#codec = codec;
  }

  async invoke(method: string, argument: unknown = null): Promise<unknown> {
    const writer = new MessageWriter();
    this.#codec.writeValue(writer, method);
    this.#codec.writeValue(writer, argument);
    const reply = await this.#messenger.send(this.name, writer.finish());
    if (reply === null || reply.length === 0) {
      throw new MissingHandlerError(`No implementation found for method ${method} on channel ${this.name}`);
    }
    const reader = new MessageReader(reply);
    if (reader.byte() === 0) return this.#codec.readValue(reader);
    const code = this.#codec.readValue(reader);
    const message = this.#codec.readValue(reader);
    const details = this.#codec.readValue(reader);
    throw new PlatformCallError(String(code), message === null ? null : String(message), details);
  }

  /** A handler that throws `MissingHandlerError` says that it doesn't know the method. Null removes it. */
  setHandler(handler: MethodHandler | null): void {
    this.#messenger.setHandler(this.name, handler && ((message) => this.#answer(handler, message)));
  }

  async #answer(handler: MethodHandler, message: Uint8Array | null): Promise<Uint8Array | null> {
    const reader = new MessageReader(message ?? new Uint8Array());
    const method = this.#codec.readValue(reader);
    const argument = this.#codec.readValue(reader);
    const writer = new MessageWriter();
    try {
      const result = await handler(String(method), argument);
      writer.byte(0);
      this.#codec.writeValue(writer, result);
      return writer.finish();
    } catch (error) {
      if (error instanceof MissingHandlerError) return null;
      const failed = new MessageWriter();
      const known = error instanceof PlatformCallError ? error : null;
      failed.byte(1);
      this.#codec.writeValue(failed, known?.code ?? "error");
      this.#codec.writeValue(failed, error instanceof Error ? error.message : String(error));
      this.#codec.writeValue(failed, known?.details ?? null);
      return failed.finish();
    }
  }
}
