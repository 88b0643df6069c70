const names: Readonly<Record<number, string>> = {
  [-2]: "ERR_FAILED",
  [-7]: "ERR_TIMED_OUT",
  [-21]: "ERR_NETWORK_CHANGED",
  [-100]: "ERR_CONNECTION_CLOSED",
  [-101]: "ERR_CONNECTION_RESET",
  [-102]: "ERR_CONNECTION_REFUSED",
  [-105]: "ERR_NAME_NOT_RESOLVED",
  [-106]: "ERR_INTERNET_DISCONNECTED",
  [-109]: "ERR_ADDRESS_UNREACHABLE",
  [-118]: "ERR_CONNECTION_TIMED_OUT",
  [-137]: "ERR_NAME_RESOLUTION_FAILED",
  [-200]: "ERR_CERT_COMMON_NAME_INVALID",
  [-201]: "ERR_CERT_DATE_INVALID",
  [-202]: "ERR_CERT_AUTHORITY_INVALID",
};

export const FAILED = -2;
export const INTERNET_DISCONNECTED = -106;

/** What the engine calls an error: for those who look it up or report it. */
export function engineErrorName(code: number): string {
  return names[code] ?? `ERR_${-code}`;
}

/** What a failed load comes down to for the person; `online` is the state of now, not that of the failure. */
export function loadErrorKind(code: number, online: boolean): "offline" | "certificate" | "other" {
  if (!online || code === INTERNET_DISCONNECTED) return "offline";
  return code >= -299 && code <= -200 ? "certificate" : "other";
}
