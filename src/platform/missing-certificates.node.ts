import { X509Certificate } from "node:crypto";

/** Real chains need one, rarely two. */
const MOST_MISSING = 3;

/**
 * Completes the chain from a server's own certificate to one of the authorities. Many servers forget to send what is in
 * between, and like browsers this gets it from where each certificate says that its issuer's is. Null when that leads to
 * no authority: a server may say anything here.
 */
export async function completeChain(
  own: X509Certificate,
  authorities: readonly string[],
  download: (url: string) => Promise<Uint8Array>,
): Promise<string[] | null> {
  const trusted = authorities.map((text) => new X509Certificate(text));
  const chain: string[] = [];
  for (let last = own; ; ) {
    const authority = trusted.find((one) => isIssuedBy(last, one));
    if (authority) return [...chain, authority.toString()];
    const [, url] = /^CA Issuers - URI:(http:\/\/\S+)$/m.exec(last.infoAccess ?? "") ?? [];
    if (url === undefined || chain.length === MOST_MISSING) return null;
    const issuer = new X509Certificate(await download(url));
    // One that vouches for itself would count as an authority.
    if (!isIssuedBy(last, issuer) || issuer.subject === issuer.issuer) return null;
    chain.push(issuer.toString());
    last = issuer;
  }
}

function isIssuedBy(certificate: X509Certificate, issuer: X509Certificate): boolean {
  return issuer.ca && certificate.checkIssued(issuer) && certificate.verify(issuer.publicKey);
}
