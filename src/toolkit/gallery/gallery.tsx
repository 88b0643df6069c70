import { useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { NavigatorView, PopScope, RouteStack } from "../navigator.tsx";
import type { UiContext } from "../ui-context.ts";
import { useUiContext } from "../ui-context.tsx";
import "./gallery.css";

function Page({ title }: { title: string }) {
  const context = useUiContext();
  const drawn = useRef(0);
  drawn.current++;
  const [answer, setAnswer] = useState("none");
  const open = async (next: string) => setAnswer((await pushPage(context, next)) ?? "nothing");
  const ask = async () => setAnswer((await askSomething(context)) ?? "nothing");
  return (
    <main className="page" data-drawn={drawn.current}>
      <h1>{title}</h1>
      <p>Answer: {answer}</p>
      <input aria-label={`${title} field`} />
      <button type="button" onClick={() => open(`${title}.1`)}>
        Open page
      </button>
      <button type="button" onClick={ask}>
        Ask
      </button>
      <button type="button" onClick={() => context.navigator.pop(`from ${title}`)}>
        Close with an answer
      </button>
      <div className="tall">
        {Array.from({ length: 60 }, (_, line) => `Line ${line + 1}`).map((line) => (
          <p key={line}>{line}</p>
        ))}
      </div>
    </main>
  );
}

function pushPage(context: UiContext, title: string): Promise<string | undefined> {
  return context.navigator.push<string>({ name: title, build: () => <Page title={title} /> });
}

function askSomething(context: UiContext): Promise<string | undefined> {
  return context.navigator.push<string>({
    kind: "popup",
    barrier: { color: "rgb(0 0 0 / 50%)", dismissible: true, label: "Close" },
    build: () => <Question />,
  });
}

function Question() {
  const context = useUiContext();
  const [guarded, setGuarded] = useState(false);
  const [refused, setRefused] = useState(0);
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

createRoot(document.getElementById("root")!).render(
  <NavigatorView stack={new RouteStack()} home={<Page title="home" />} />,
);
