/** An object that has at most one request on its way, made with the signal of `inFlight`. */
export interface RequestHolder {
  inFlight: AbortController | null;
}

/** Ends the request that is on its way, if there is one: it fails at once. */
export function cancelInFlight(holder: RequestHolder): void {
  holder.inFlight?.abort();
  holder.inFlight = null;
}
