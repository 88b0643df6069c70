/*
 * Starts a page whose home lists the demos and pushes the chosen one as a route. The page demo can
 * push further pages and a question, and it waits for the promise of each push: what the upper
 * route passes to `pop` comes back as the answer shown below. The pane demo keeps a second route
 * stack within its own page, beside the outer one.
 */
import { type ReactNode, StrictMode, useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { NavigatorView, PopScope, RouteStack } from "../navigator.tsx";
import { installPageDevice } from "../page-device.tsx";
import type { UiContext } from "../ui-context.ts";
import { useUiContext } from "../ui-context.tsx";
import { DeviceDemo, MotionDemo, PictureDemo, TextDemo } from "./demos.tsx";
import "./gallery.css";

/**
 * The keys serve both as button texts and as route names, and their order here is the order of the
 * list. The values are functions, so a demo's element is made when its route is built.
 */
const demos: Record<string, () => ReactNode> = {
  Pages: () => <PageDemo title="Pages" />,
  Panes: () => <PaneDemo />,
  Motion: () => <MotionDemo />,
  Pictures: () => <PictureDemo />,
  Texts: () => <TextDemo />,
  Device: () => <DeviceDemo />,
};

function Home() {
  const context = useUiContext();
  return (
    <main className="page">
      <h1>Toolkit</h1>
      {Object.entries(demos).map(([name, build]) => (
        <button key={name} type="button" className="entry" onClick={() => context.navigator.push({ name, build })}>
          {name}
        </button>
      ))}
    </main>
  );
}

function PageDemo({ title }: { title: string }) {
  const context = useUiContext();
  const drawn = useRef(0);
  // Counts the calls of this component without causing another. In development StrictMode calls it
  // twice for a render, so the number can rise by more than one.
  drawn.current++;
  const [answer, setAnswer] = useState("none");
  // Goes on when the opened page has closed. "Pages" opens "Pages.1", whose closing button makes
  // the answer here "from Pages.1"; a page that closes without a value gives "nothing", while
  // "none" means that no answer has come yet.
  const open = async () => setAnswer((await pushPage(context, `${title}.1`)) ?? "nothing");
  const ask = async () => setAnswer((await askSomething(context)) ?? "nothing");
  return (
    <main className="page" data-drawn={drawn.current}>
      <h1>{title}</h1>
      <p>Answer: {answer}</p>
      <input aria-label="Field" />
      <button type="button" onClick={open}>
        Open page
      </button>
      <button type="button" onClick={ask}>
        Ask
      </button>
      <button type="button" onClick={() => showNote(context, `Note from ${title}`)}>
        Show note
      </button>
      <button type="button" onClick={() => context.navigator.pop(`from ${title}`)}>
        Close with an answer
      </button>
      {Array.from({ length: 60 }, (_, line) => `Line ${line + 1}`).map((line) => (
        <p key={line}>{line}</p>
      ))}
    </main>
  );
}

function pushPage(context: UiContext, title: string): Promise<string | undefined> {
  return context.navigator.push<string>({ name: title, build: () => <PageDemo title={title} /> });
}

function askSomething(context: UiContext): Promise<string | undefined> {
  return context.navigator.push<string>({
    kind: "popup",
    barrier: { color: "rgb(0 0 0 / 50%)", dismissible: true, label: "Dismiss" },
    build: () => <Question />,
  });
}

function showNote(context: UiContext, text: string): void {
  // `remove` gets its value when `insert` returns, so it may be read in the press but not while
  // the note is being built. That is why the handler is a function around it.
  const remove = context.overlays.insert(() => (
    <button type="button" className="note" onClick={() => remove()}>
      {text}
    </button>
  ));
}

function Question() {
  const context = useUiContext();
  const [guarded, setGuarded] = useState(false);
  const [refused, setRefused] = useState(0);
  // While the box is ticked the scope doesn't allow the pop; `onPop` then gets false, and the
  // attempt is counted.
  return (
    <PopScope canPop={!guarded} onPop={(popped) => !popped && setRefused((count) => count + 1)}>
      <div className="dialog" role="dialog" aria-label="Question">
        <label>
          <input type="checkbox" checked={guarded} onChange={() => setGuarded(!guarded)} /> Stay open
        </label>
        <p>Refused {refused} times</p>
        <button type="button" onClick={() => context.navigator.pop("yes")}>
          Yes
        </button>
      </div>
    </PopScope>
  );
}

function PaneDemo() {
  // Made in the state's initializer so that later renders keep the same stack, and with it the
  // pages that are open in the pane.
  const [pane] = useState(() => new RouteStack());
  // Removes what lies above the first route, so choosing "Second" after "First" replaces the
  // detail instead of piling up.
  const openDetail = (name: string) =>
    pane.pushAndRemoveUntil({ build: () => <PageDemo title={name} /> }, (route) => route.isFirst);
  return (
    <div className="panes">
      <nav className="page">
        {["First", "Second"].map((name) => (
          <button key={name} type="button" className="entry" onClick={() => openDetail(name)}>
            {name}
          </button>
        ))}
      </nav>
      <div className="pane">
        <NavigatorView stack={pane} home={<p>Pick an item</p>} />
      </div>
    </div>
  );
}

// Comes before the render, so that the device is installed when the components are first drawn.
installPageDevice();
createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <NavigatorView home={<Home />} />
  </StrictMode>,
);
