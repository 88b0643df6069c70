import { parseUri } from "../formats/uri.ts";

/**
 * The value when it is the https address of a public server, written so that no program can misread it; else null.
 *
 * Updates and other things that the app fetches on its own come from such addresses only.
 */
export function parseAllowedUpdateUrl(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 2048 || !/^https:\/\/[!-"$-~]+$/.test(value)) return null;
  const authority = /^https:\/\/([^/?]*)/.exec(value)![1]!;
  const parts = /^([^:@]+)(?::([0-9]{1,5}))?$/.exec(authority);
  if (!parts) return null;
  const [, host = "", port] = parts;
  if (port !== undefined && !(Number(port) >= 1 && Number(port) <= 65535)) return null;
  const labels = host.toLowerCase().split(".");
  const last = labels.at(-1)!;
  const wellFormed = host.length <= 253 && labels.length >= 2 && labels.every((label) => LABEL.test(label));
  if (!wellFormed || !/^[a-z]/.test(last) || last === "localhost") return null;
  return parseUri(value) === null ? null : value;
}

const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/;
