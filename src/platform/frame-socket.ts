/**
 * The second connection between page and host: pictures of web pages one way, touches and keys the other.
 *
 * It keeps the order of its messages and answers none of them, so that pictures never wait for calls.
 */
export interface FrameSocket {
  /** Whether the other side hasn't kept up: pictures that can wait should. Everything that is sent arrives. */
  readonly isBehind: boolean;
  send(message: Uint8Array): void;
  listen(listener: (message: Uint8Array) => void): () => void;
}
