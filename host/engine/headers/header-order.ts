// As Chromium sends them. All others stand where the star is.
const ofDocuments = `
  sec-ch-device-memory sec-ch-dpr sec-ch-viewport-width sec-ch-viewport-height rtt downlink ect
  sec-ch-ua sec-ch-ua-mobile sec-ch-ua-arch sec-ch-ua-platform sec-ch-ua-platform-version sec-ch-ua-model
  sec-ch-ua-bitness sec-ch-ua-wow64 sec-ch-ua-full-version-list sec-ch-ua-form-factors sec-ch-prefers-color-scheme *
  upgrade-insecure-requests user-agent accept-language accept`.split(/\s+/);
const ofTheirParts = `
  sec-ch-ua-platform user-agent sec-ch-ua sec-ch-dpr accept-language sec-ch-device-memory sec-ch-ua-mobile *
  accept origin`.split(/\s+/);

/**
 * Puts a request's headers into the order that a browser has for them, by which some servers tell people from machines.
 * Chromium itself names them by the alphabet.
 */
export function inOrder<Header extends { readonly name: string }>(headers: Header[], isDocument: boolean): Header[] {
  const order = isDocument ? ofDocuments : ofTheirParts;
  const placeOf = ({ name }: Header) => {
    const place = order.indexOf(name.toLowerCase());
    return place < 0 ? order.indexOf("*") : place;
  };
  return headers.sort((a, b) => placeOf(a) - placeOf(b));
}
