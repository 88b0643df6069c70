import { generateKeyPairSync, type KeyObject, randomBytes, sign } from "node:crypto";
import { isIPv4 } from "node:net";

/** What `https.createServer` takes. */
export interface ServerCertificate {
  readonly key: string;
  readonly cert: string;
}

export interface CertificateFields {
  readonly subject: string;
  readonly publicKey: KeyObject;
  /** Whose private key signs it. */
  readonly issuer: { readonly name: string; readonly privateKey: KeyObject };
  /** The host names and IPv4 addresses that the certificate is valid for. */
  readonly hosts?: readonly string[];
  /** Whether its owner may issue other certificates. */
  readonly isAuthority?: boolean;
  /** Where the certificate of its issuer can be got. */
  readonly issuerUrl?: string;
}

/** A certificate for these hosts that vouches for itself: trusting it means trusting these hosts and no others. */
export function selfSignedCertificate(hosts: readonly string[]): ServerCertificate {
  const { publicKey, privateKey } = newKeys();
  const subject = hosts[0]!;
  const cert = signCertificate({ subject, publicKey, issuer: { name: subject, privateKey }, hosts });
  return { key: pemOf(privateKey), cert };
}

export function newKeys(): { publicKey: KeyObject; privateKey: KeyObject } {
  return generateKeyPairSync("ec", { namedCurve: "P-256" });
}

export function pemOf(privateKey: KeyObject): string {
  return privateKey.export({ type: "pkcs8", format: "pem" }) as string;
}

/** A certificate (PEM) that is valid until 2049. */
export function signCertificate({
  subject,
  publicKey,
  issuer,
  hosts = [],
  isAuthority,
  issuerUrl,
}: CertificateFields): string {
  const names = hosts.map((host) =>
    isIPv4(host) ? element(0x87, Buffer.from(host.split(".").map(Number))) : element(0x82, Buffer.from(host)),
  );
  const extensions = [
    extension("551d13", isAuthority ? sequence(element(0x01, Buffer.from([0xff]))) : sequence()),
    ...(names.length > 0 ? [extension("551d11", sequence(...names))] : []),
    ...(issuerUrl ? [extension("2b06010505070101", sequence(issuerAt(issuerUrl)))] : []),
  ];
  const algorithm = sequence(objectId("2a8648ce3d040302"));
  const content = sequence(
    element(0xa0, element(0x02, Buffer.from([2]))),
    element(0x02, Buffer.concat([Buffer.from([1]), randomBytes(8)])),
    algorithm,
    name(issuer.name),
    sequence(element(0x17, Buffer.from("200101000000Z")), element(0x17, Buffer.from("491231235959Z"))),
    name(subject),
    publicKey.export({ type: "spki", format: "der" }),
    element(0xa3, sequence(...extensions)),
  );
  const signature = sign("sha256", content, issuer.privateKey);
  const certificate = sequence(content, algorithm, element(0x03, Buffer.concat([Buffer.from([0]), signature])));
  const lines = certificate.toString("base64").replace(/.{64}(?=.)/g, "$&\n");
  return `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`;
}

/** One element of the binary form that certificates are written in. */
function element(tag: number, content: Buffer): Buffer {
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([tag, ...size]), content]);
}

function sequence(...parts: Buffer[]): Buffer {
  return element(0x30, Buffer.concat(parts));
}

function objectId(hex: string): Buffer {
  return element(0x06, Buffer.from(hex, "hex"));
}

function name(text: string): Buffer {
  return sequence(element(0x31, sequence(objectId("550403"), element(0x0c, Buffer.from(text)))));
}

function issuerAt(url: string): Buffer {
  return sequence(objectId("2b06010505073002"), element(0x86, Buffer.from(url)));
}

function extension(id: string, value: Buffer): Buffer {
  return sequence(objectId(id), element(0x04, value));
}
