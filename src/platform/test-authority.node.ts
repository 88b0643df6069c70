import { generateKeyPairSync, type KeyObject, randomBytes, sign } from "node:crypto";
import { isIPv4 } from "node:net";

/**
 * A certificate authority of its own, for HTTPS servers in tests: hand `certificate` to the client as one of
 * its `certificateAuthorities`, and what `issue` answers to `https.createServer`.
 */
export class TestAuthority {
  readonly #keys = generateKeyPairSync("ec", { namedCurve: "P-256" });
  readonly certificate = this.#sign("Test authority", this.#keys.publicKey, [
    // It may issue others.
    extension("551d13", sequence(element(0x01, Buffer.from([0xff])))),
  ]);

  /** A certificate for these host names and IPv4 addresses, valid until 2049. */
  issue(...hosts: string[]): { key: string; cert: string } {
    const { publicKey, privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    const names = hosts.map((host) =>
      isIPv4(host) ? element(0x87, Buffer.from(host.split(".").map(Number))) : element(0x82, Buffer.from(host)),
    );
    const cert = this.#sign(hosts[0]!, publicKey, [extension("551d11", sequence(...names))]);
    return { key: privateKey.export({ type: "pkcs8", format: "pem" }) as string, cert };
  }

  #sign(subject: string, publicKey: KeyObject, extensions: Buffer[]): string {
    const algorithm = sequence(objectId("2a8648ce3d040302"));
    const content = sequence(
      element(0xa0, element(0x02, Buffer.from([2]))),
      element(0x02, Buffer.concat([Buffer.from([1]), randomBytes(8)])),
      algorithm,
      name("Test authority"),
      sequence(element(0x17, Buffer.from("200101000000Z")), element(0x17, Buffer.from("491231235959Z"))),
      name(subject),
      publicKey.export({ type: "spki", format: "der" }),
      element(0xa3, sequence(...extensions)),
    );
    const signature = sign("sha256", content, this.#keys.privateKey);
    const certificate = sequence(content, algorithm, element(0x03, Buffer.concat([Buffer.from([0]), signature])));
    const lines = certificate.toString("base64").replace(/.{64}(?=.)/g, "$&\n");
    return `-----BEGIN CERTIFICATE-----\n${lines}\n-----END CERTIFICATE-----\n`;
  }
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

function extension(id: string, value: Buffer): Buffer {
  return sequence(objectId(id), element(0x04, value));
}
