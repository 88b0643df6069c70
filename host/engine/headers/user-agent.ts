import type { Protocol } from "devtools-protocol";
import type { Identity } from "../identity/identity-document.ts";

/**
 * What pages are told about the browser: a phone, or a computer where the person asked for desktop sites.
 *
 * Like every Chromium, it tells only its major version in the text, and sites read the rest from the client hints.
 */
export function userAgentOf(
  version: string,
  desktop: boolean,
  languages: readonly string[] = [],
  hints: Identity["hints"] = null,
): Protocol.Emulation.SetUserAgentOverrideRequest {
  const major = version.replace(/\..*/, "");
  const system = desktop ? "X11; Linux x86_64" : "Linux; Android 10; K";
  const brands = (chromium: string, other: string) => [
    { brand: "Chromium", version: chromium },
    { brand: "Not:A-Brand", version: other },
  ];
  return {
    userAgent: `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 ${
      desktop ? "" : "Mobile "
    }Safari/537.36`,
    platform: desktop ? "Linux x86_64" : "Linux armv81",
    ...(languages.length > 0 && { acceptLanguage: languages.join(",") }),
    userAgentMetadata: {
      brands: brands(major, "8"),
      fullVersionList: brands(version, "8.0.0.0"),
      mobile: !desktop,
      platform: desktop ? "Linux" : "Android",
      platformVersion: desktop ? "" : "14.0.0",
      // Whoever asks for desktop sites wants to be taken for a computer.
      ...(desktop ? null : hints),
      architecture: desktop ? "x86" : "",
      bitness: desktop ? "64" : "",
      model: desktop ? "" : "K",
      formFactors: [desktop ? "Desktop" : "Mobile"],
    },
  };
}
