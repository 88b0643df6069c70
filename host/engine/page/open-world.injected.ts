/** Runs in every agents' world before the agents: by `begin` they start, and by `tell` they reach the engine. */
export function openWorld(binding: string): void {
  const world = globalThis as unknown as Record<string, unknown> & { life?: AbortController };
  // A window begins with an empty document, and the next document may take over this world with all that its agents
  // listen to. So the earlier agents stop listening here.
  const { prototype } = EventTarget;
  const listen = prototype.addEventListener;
  world.life?.abort();
  const life = new AbortController();
  world.life = life;
  const listening: (() => void)[] = [];
  let isBeginning = false;
  prototype.addEventListener = function (type, listener, options) {
    const all = typeof options === "object" ? options : { capture: options === true };
    const add = () => listen.call(this, type, listener, { signal: life.signal, ...all });
    add();
    if (isBeginning) listening.push(add);
  };
  // A page that writes its document anew ends all listening there. To listen twice changes nothing.
  new MutationObserver(() => {
    for (const add of listening) add();
  }).observe(document, { childList: true });

  const waiting: string[] = [];
  let isConnected = false;
  const send = (message: string) => (world[binding] as (message: string) => void)(message);
  const tell = (name: string, text: string) => {
    const message = JSON.stringify([name, text]);
    if (isConnected) send(message);
    else waiting.push(message);
  };
  world.tell = tell;
  // What goes wrong in one agent doesn't keep the others from starting.
  world.begin = (name: string, start: () => unknown) => {
    isBeginning = true;
    try {
      world[name] = start();
    } catch (error) {
      tell("", `${name}: ${(error as Error).stack}`);
    }
    isBeginning = false;
  };
  world.connect = () => {
    isConnected = true;
    waiting.splice(0).forEach(send);
  };
  // The page cache may bring the document back, and it is then connected anew.
  addEventListener("pagehide", () => {
    isConnected = false;
  });
}
