import { appServices } from "../data/app-services.ts";
import { parseUri, withParts } from "../formats/uri.ts";
import type { PictureSource } from "../toolkit/picture-cache.ts";

/** Draws a picture for everybody who has none of their own. */
const AVATAR_SERVICE = "avatars.nimbrel.example";
const TIMEOUT_MS = 15_000;
const MAX_BYTES = 4 * 1024 * 1024;

/** The picture of an account, by the address that its server gives. */
export function accountPicture(address: string): PictureSource {
  const url = drawableAddress(address);
  return {
    key: url,
    async read(signal) {
      const request = appServices()!.netWorker.get({ url, timeoutMs: TIMEOUT_MS, byteLimit: MAX_BYTES });
      signal.addEventListener("abort", () => request.cancel());
      const { status, body } = await request.result;
      if (status !== 200) throw new Error(`account picture: status ${status}`);
      return new Blob([body as Uint8Array<ArrayBuffer>]);
    },
  };
}

/**
 * The avatar service has each picture in several forms, and names them at the end of the path. The vector picture can't
 * be drawn: nothing tells what the bytes are.
 */
export function drawableAddress(address: string): string {
  const uri = parseUri(address);
  if (uri?.host !== AVATAR_SERVICE || !uri.path.endsWith("/svg")) return address;
  return withParts(uri, { path: uri.path.replace(/svg$/, "png") }).text;
}
