/** Where a new member came from: sent once with the registration. */
export interface FirstTouchAttribution {
  readonly channel: string | null;
  readonly installId: string | null;
  readonly traceId: string | null;
}

/** The fields that the server accepts; null when there are none. */
export function firstTouchJson(attribution: FirstTouchAttribution): Readonly<Record<string, string>> | null {
  const { channel, installId, traceId } = attribution;
  const fields = Object.entries({ channel, install_id: installId, trace_id: traceId })
    .map(([name, value]) => [name, value?.trim() ?? ""] as const)
    .filter(([, value]) => value !== "" && [...value].length <= 128);
  return fields.length === 0 ? null : Object.fromEntries(fields);
}
