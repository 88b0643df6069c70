/** Answers a page's questions for camera and microphone that are settled already, and passes on the others. */
export function passQuestions(tell: (text: string) => void, signal: string) {
  const policy = (document as { featurePolicy?: { allowsFeature(name: string): boolean } }).featurePolicy;
  const answer = (id: string) => dispatchEvent(new CustomEvent(`${signal}-back`, { detail: id }));

  async function isOpen(device: string): Promise<boolean> {
    // Where a frame may not ask at all, Chromium itself refuses, with the right error.
    if (!isSecureContext || policy?.allowsFeature(device) === false) return false;
    const status = await navigator.permissions.query({ name: device as PermissionName });
    return status.state !== "granted";
  }
  addEventListener(signal, async (event) => {
    const [id = "", ...devices] = String((event as CustomEvent).detail).split(" ");
    const open = await Promise.all(devices.map(isOpen));
    const asked = devices.filter((_, index) => open[index]);
    if (asked.length === 0) answer(id);
    else tell([id, ...asked].join(" "));
  });
  return { answer };
}
