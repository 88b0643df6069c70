/** Whether an address belongs to a page of an installed extension. */
export function isExtensionUrl(url: string): boolean {
  return url.toLowerCase().startsWith("chrome-extension://");
}
