/*
 * Shows text fields, the address field and buttons that count down. Text fields share their
 * content through notifiers created once for each mounted page, while plain React state holds what
 * the callbacks report, such as a filter, a list of events or a number of requests. Outcomes
 * appear in output elements or as toasts, so the callbacks of a field can be followed without any
 * server.
 */
import { type ReactNode, useState } from "react";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NCodeField } from "../content/controls/code-field.tsx";
import { NCountdownButton } from "../content/controls/countdown-button.tsx";
import { OmniboxField } from "../content/controls/omnibox-field.tsx";
import { NSearchField } from "../content/controls/search-field.tsx";
import { NTextField } from "../content/controls/text-field.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { glyphs } from "../glyphs.ts";
import { showToast } from "../overlays/toasts.tsx";
import { DemoPage, State } from "./demo-page.tsx";

export const demos: Readonly<Record<string, () => ReactNode>> = {
  Fields: () => <Fields />,
  Omnibox: () => <Omnibox />,
  Countdowns: () => <Countdowns />,
};

function Fields() {
  const context = useUiContext();
  const [filter, setFilter] = useState("");
  // The initializer function makes one notifier for the life of the page; creating it in the body
  // would replace it on each render and lose the typed text. Three fields use this one, so text
  // typed in "User name" belongs to the disabled field and the one without a label too.
  const [name] = useState(() => new ValueNotifier(""));
  const [password] = useState(() => new ValueNotifier("secret"));
  // Goes with a fixed error text in the form. Nothing here checks the address, so the error stays
  // whatever is typed.
  const [wrong] = useState(() => new ValueNotifier("me@nowhere"));
  // Starts hidden. The eye button flips it and the field takes the new value on the next render,
  // while the text stays in its notifier.
  const [obscure, setObscure] = useState(true);
  return (
    <DemoPage title="Fields">
      <State name="Search" wide>
        <NSearchField hint="Search bookmarks" onChanged={setFilter} />
        <output>{filter}</output>
      </State>
      <State name="Form" wide>
        <NTextField controller={name} label="User name" note="Others see it" inputAction="next" maxLength={20} />
        <NTextField
          controller={password}
          label="Password"
          obscure={obscure}
          autofill="new-password"
          onSubmitted={(text) => showToast(context, `Submitted ${text}`)}
          trailing={<NToolbarButton icon={glyphs.eye} label="Show password" onPressed={() => setObscure(!obscure)} />}
        />
        <NTextField controller={wrong} label="Email" keyboard="email" error="This address doesn't exist" />
        <NTextField controller={name} label="Disabled" enabled={false} />
        <NTextField controller={name} hint="Without a label" />
      </State>
    </DemoPage>
  );
}

function Omnibox() {
  // Holds the full address, while the field's display text is just the host, without path and
  // query. Submitting replaces it, and the host is worked out again on the next render.
  const [url, setUrl] = useState("https://example.com/a/long/path?with=query");
  const [events, setEvents] = useState<string[]>([]);
  // Appends through an updater, so two events that arrive before the next render, such as a blur
  // right after another event, are both kept in their order.
  const log = (event: string) => setEvents((old) => [...old, event]);
  return (
    <DemoPage title="Omnibox">
      <State name="Address" wide>
        <OmniboxField
          text={url}
          display={new URL(url).host}
          secure
          hint="Search or enter address"
          semanticLabel="Address"
          keyboard="url"
          onFocusChange={(focused) => log(focused ? "focus" : "blur")}
          onSubmitted={setUrl}
          onLongPress={() => log("held")}
        />
        <output>{events.join(" ")}</output>
      </State>
      <State name="Busy" wide>
        <OmniboxField text={url} display="example.com" busy busyLabel="Loading" hint="Search or enter address" />
      </State>
      <State name="Empty" wide>
        <OmniboxField text="" display="example.com" hint="Search or enter address" />
      </State>
      <State name="Flat" wide>
        <OmniboxField text="" flat hint="Search the web" />
      </State>
    </DemoPage>
  );
}

function Countdowns() {
  const context = useUiContext();
  // Used as the key of the countdown button. Raising it makes React discard the old button with
  // its state and mount a new one, which is how "Again" starts over.
  const [round, setRound] = useState(0);
  const [code] = useState(() => new ValueNotifier(""));
  const [sent, setSent] = useState(0);
  // Sends nothing: it counts the request and resolves to 3 right away. The count stands beside the
  // field, so each call of the handler can be seen. Being async, it gives the field a promise, as
  // a real request would.
  const send = async () => {
    setSent((count) => count + 1);
    return 3;
  };
  return (
    <DemoPage title="Countdowns">
      <State name="Danger" wide>
        <NCountdownButton
          key={round}
          label="Delete account"
          seconds={5}
          tone="danger"
          countingLabel={(seconds) => `Available in ${seconds}s`}
          onPressed={() => showToast(context, "Deleted")}
        />
        <NToolbarButton icon={glyphs.refreshCw} label="Again" onPressed={() => setRound(round + 1)} />
      </State>
      <State name="Code" wide>
        <NCodeField
          controller={code}
          label="Code"
          requestLabel="Get code"
          resendLabel={(seconds) => `Resend in ${seconds}s`}
          onRequestCode={send}
        />
        <output>{sent}</output>
      </State>
    </DemoPage>
  );
}
