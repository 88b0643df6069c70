/** Answers the messages of one channel; null stands for a reply without bytes. */
export type MessageHandler = (message: Uint8Array | null) => Uint8Array | null | Promise<Uint8Array | null>;

/**
 * Named binary channels between two sides that share no memory: page and host, host and worker.
 *
 * Every message gets exactly one reply; it is empty where nobody listens or the handler failed.
 */
export interface Messenger {
  /** Fails only when the connection is gone: a call that can't be sent doesn't wait for ever. */
  send(channel: string, message: Uint8Array | null): Promise<Uint8Array | null>;
  /** Installs the one handler of a channel, or removes it with null. */
  setHandler(channel: string, handler: MessageHandler | null): void;
}
