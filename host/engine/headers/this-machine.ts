/** Whether a host is this machine itself: what goes there crosses no network, so nobody can listen. */
export function isThisMachine(host: string): boolean {
  return /^((.+\.)?localhost|127(\.\d+){3}|\[?::1\]?)$/.test(host);
}
