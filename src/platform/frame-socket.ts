/**
 * The second connection between page and host: pictures of web pages one way, touches and keys the other.
 *
 * It keeps the order of its messages and answers none of them, so that pictures never wait for calls.
 */
export interface FrameSocket {
  /** False when the other side hasn't kept up and the message was dropped: the next picture replaces it. */
  send(message: Uint8Array): boolean;
  listen(listener: (message: Uint8Array) => void): () => void;
}
