import { parseIpv4, parseIpv6 } from "./ip-addresses.ts";

/**
 * Whether a host is this device or something in its local network, in every form that browsers open:
 * "127.1", "0x7f.0.0.1" and "[::ffff:127.0.0.1]" are all 127.0.0.1. Names aren't looked up.
 */
export function isLocalNetworkHost(host: string): boolean {
  const name = host
    .toLowerCase()
    .replace(/\.$/, "")
    .replace(/^\[(.*)\]$/, "$1");
  if (name === "") return false;
  // An address with a zone means one of this device's own network interfaces.
  if (name.includes(":") && name.includes("%")) return true;
  const address = parseHostAddress(name);
  if (address !== null) return isLocalNetworkAddress(address);
  if (name.includes(":")) return false;
  if (name === "localhost" || /\.(localhost|local)$/.test(name)) return true;
  return !name.includes(".") && !numberPattern.test(name);
}

/** The bytes of the address that a host in lower case stands for: 4 or 16; null for a name. */
function parseHostAddress(host: string): Uint8Array | null {
  return host.includes(":") ? parseIpv6(host) : (parseIpv4(host) ?? parsePermissiveIpv4(host));
}

const numberPattern = /^(0x[0-9a-f]*|[0-9]+)$/;

/** One to four numbers, decimal, octal (077) or hexadecimal (0xff); the last one fills the remaining bytes. */
function parsePermissiveIpv4(text: string): Uint8Array | null {
  const numbers = text.split(".").map(parseNumber);
  const last = numbers.pop()!;
  if (numbers.length > 3 || !numbers.every((number) => number <= 255)) return null;
  const size = 4 - numbers.length;
  if (!(last < 256 ** size)) return null;
  const tail = Array.from({ length: size }, (_, index) => Math.floor(last / 256 ** (size - 1 - index)) % 256);
  return Uint8Array.from([...numbers, ...tail]);
}

/** NaN for anything else. */
function parseNumber(text: string): number {
  if (!numberPattern.test(text)) return Number.NaN;
  if (text.startsWith("0x")) return Number(text === "0x" ? 0 : text);
  return Number(text.length > 1 && text.startsWith("0") ? `0o${text.slice(1)}` : text);
}

/** Whether an address of 4 or 16 bytes belongs to this device or its local network. */
function isLocalNetworkAddress(address: Uint8Array): boolean {
  if (address.length === 4) return isLocalIpv4(address);
  const [b0 = 0, b1 = 0] = address;
  const embedded = embeddedIpv4(address);
  if (embedded !== null) return isLocalIpv4(embedded);
  const isUnspecifiedOrLoopback = address.subarray(0, 15).every((byte) => byte === 0) && address[15]! <= 1;
  // fe80::/10 and fec0::/10 lie next to each other: link-local and, long deprecated, site-local.
  return isUnspecifiedOrLoopback || (b0 === 0xfe && b1 >= 0x80) || (b0 & 0xfe) === 0xfc;
}

/** The IPv4 address that an IPv6 address only wraps: mapped, compatible or NAT64. */
function embeddedIpv4(address: Uint8Array): Uint8Array | null {
  const prefix = address.subarray(0, 12).toHex();
  const rest = address.subarray(12);
  const isCompatible = prefix === "0".repeat(24) && (rest[0] || rest[1] || rest[2]);
  const wraps = isCompatible || prefix === `${"0".repeat(20)}ffff` || prefix === `0064ff9b${"0".repeat(16)}`;
  return wraps ? rest : null;
}

function isLocalIpv4([a = 0, b = 0, c = 0]: Uint8Array): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 169 && b === 254) ||
    (a === 192 && b === 168) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 0 && c === 0) ||
    (a === 198 && (b === 18 || b === 19)) ||
    (a === 100 && b >= 64 && b <= 127)
  );
}
