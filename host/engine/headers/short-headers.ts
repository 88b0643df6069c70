import type { Protocol } from "devtools-protocol";

/** No server takes a longer address: what is longer holds data. */
export const LONGEST_ADDRESS = 32 * 1024;
const LONGEST_HEADERS = 8 * 1024;

/**
 * The headers that fit into a few kilobytes: pages and their servers can send megabytes, which nobody needs to keep.
 * Short ones come first, since long cookies and policies leave no room for others.
 */
export function shortHeaders(headers: Protocol.Network.Headers): Protocol.Network.Headers {
  let room = LONGEST_HEADERS;
  const byLength = Object.entries(headers).sort(([, one], [, other]) => one.length - other.length);
  const short = byLength.filter(([name, value]) => {
    const length = name.length + value.length;
    if (length > room) return false;
    room -= length;
    return true;
  });
  return Object.fromEntries(short);
}
