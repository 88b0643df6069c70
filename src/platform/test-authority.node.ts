import { type CertificateFields, newKeys, pemOf, type ServerCertificate, signCertificate } from "./certificate.node.ts";

/**
 * A certificate authority of its own, for HTTPS servers in tests: hand `certificate` to the client as one of
 * its `certificateAuthorities`, and what `issue` answers to `https.createServer`.
 */
export class TestAuthority {
  readonly certificate: string;
  /** Where the certificates that it issues say that its own can be got. */
  url: string | undefined;
  readonly #issuer: CertificateFields["issuer"];

  /** It vouches for itself unless `parent` does. */
  constructor(name = "Test authority", parent?: TestAuthority) {
    const { publicKey, privateKey } = newKeys();
    this.#issuer = { name, privateKey };
    const issuer = (parent ?? this).#issuer;
    this.certificate = signCertificate({ subject: name, publicKey, issuer, isAuthority: true });
  }

  /** A certificate for these host names and IPv4 addresses, valid until 2049. */
  issue(...hosts: string[]): ServerCertificate {
    const { publicKey, privateKey } = newKeys();
    const { url: issuerUrl } = this;
    return {
      key: pemOf(privateKey),
      cert: signCertificate({
        subject: hosts[0]!,
        publicKey,
        issuer: this.#issuer,
        hosts,
        ...(issuerUrl && { issuerUrl }),
      }),
    };
  }
}
