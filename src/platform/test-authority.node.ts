import { newKeys, pemOf, type ServerCertificate, signCertificate } from "./certificate.node.ts";

/**
 * A certificate authority of its own, for HTTPS servers in tests: hand `certificate` to the client as one of
 * its `certificateAuthorities`, and what `issue` answers to `https.createServer`.
 */
export class TestAuthority {
  readonly #keys = newKeys();
  readonly #issuer = { name: "Test authority", privateKey: this.#keys.privateKey };
  readonly certificate = signCertificate({
    subject: this.#issuer.name,
    publicKey: this.#keys.publicKey,
    issuer: this.#issuer,
    isAuthority: true,
  });

  /** A certificate for these host names and IPv4 addresses, valid until 2049. */
  issue(...hosts: string[]): ServerCertificate {
    const { publicKey, privateKey } = newKeys();
    return {
      key: pemOf(privateKey),
      cert: signCertificate({ subject: hosts[0]!, publicKey, issuer: this.#issuer, hosts }),
    };
  }
}
