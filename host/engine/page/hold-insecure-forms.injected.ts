interface NavigateEvent extends Event {
  readonly destination: { readonly url: string };
  /** What the form sends, unless the address tells it. */
  readonly formData: FormData | null;
  /** The form, or its button. */
  readonly sourceElement: Element | null;
}

/** Holds forms that a secure page would send without encryption, and tells where they go. The last one can be sent. */
export function holdInsecureForms(tell: (url: string) => void) {
  let held = { url: "", send: () => {} };
  let sent: Element | null = null;
  const { navigation } = window as unknown as { navigation: EventTarget };
  navigation.addEventListener("navigate", (event) => {
    const { destination, formData, sourceElement } = event as NavigateEvent;
    const button = sourceElement as HTMLButtonElement | null;
    const form = sourceElement instanceof HTMLFormElement ? sourceElement : button?.form;
    if (!form || form === sent || !origin.startsWith("https:") || !isUnprotected(destination.url)) return;
    event.preventDefault();
    const { url } = destination;
    const send = () => {
      if (!formData) {
        location.href = url;
        return;
      }
      // The page may have changed its own form since, and its script would hear of it a second time.
      const copy = document.createElement("form");
      copy.hidden = true;
      copy.method = "post";
      copy.target = "_self";
      copy.action = url;
      copy.enctype = button?.formEnctype || form.enctype;
      copy.acceptCharset = form.acceptCharset;
      for (const [name, value] of formData) copy.append(fieldOf(name, value));
      document.documentElement.append(copy);
      sent = copy;
      // A field can have any name, "submit" included, and would stand in the place of that function.
      HTMLFormElement.prototype.submit.call(copy);
      document.documentElement.removeChild(copy);
    };
    held = { url, send };
    tell(url);
  });

  /** What goes to this machine itself crosses no network. */
  function isUnprotected(url: string): boolean {
    const { protocol, hostname } = new URL(url);
    return protocol === "http:" && !/^(.+\.)?localhost$|^127(\.\d+){3}$|^\[::1\]$/.test(hostname);
  }

  function fieldOf(name: string, value: FormDataEntryValue): HTMLInputElement {
    const field = document.createElement("input");
    field.name = name;
    if (typeof value === "string") {
      field.type = "hidden";
      field.value = value;
      return field;
    }
    field.type = "file";
    const files = new DataTransfer();
    // Where no file was chosen, forms send an empty one.
    if (value.name) files.items.add(value);
    field.files = files.files;
    return field;
  }
  return {
    /** The page may have another form waiting by now, which would go elsewhere. */
    send(url: string) {
      if (url === held.url) held.send();
    },
  };
}
