import type { PageLink } from "./open-link.injected.ts";

/**
 * Holds a page's calls for the camera and the microphone until the engine has asked the person.
 *
 * Runs in the page before its own scripts. Those may look at the functions that they call: each is still the native
 * one, behind a proxy.
 */
export function holdCalls(link: PageLink): void {
  type Call = (this: unknown, ...args: unknown[]) => unknown;
  const { apply } = Reflect;
  const { Promise: NativePromise } = window;
  const waiting: Record<string, () => void> = Object.create(null);
  let last = 0;

  function ask(devices: string, then: () => void): void {
    last += 1;
    waiting[last] = then;
    link.tell(`${last} ${devices}`);
  }
  link.hear((id) => {
    const then = waiting[id];
    delete waiting[id];
    then?.();
  });

  function replace(
    owner: object | undefined,
    name: string,
    call: (native: Call, self: unknown, args: unknown[]) => unknown,
  ) {
    const methods = owner as Record<string, Call> | undefined;
    const native = methods?.[name];
    if (native) methods[name] = new Proxy(native, { apply: (_, self, args) => call(native, self, args) });
  }

  const devicesOf = (constraints: unknown) => {
    const { video, audio } = (constraints ?? {}) as MediaStreamConstraints;
    return video && audio ? "camera microphone" : video ? "camera" : audio ? "microphone" : "";
  };
  replace(window.MediaDevices?.prototype, "getUserMedia", (native, self, args) => {
    const devices = devicesOf(args[0]);
    if (devices === "") return apply(native, self, args);
    return new NativePromise((resolve) => ask(devices, () => resolve(apply(native, self, args))));
  });
  for (const name of ["getUserMedia", "webkitGetUserMedia"]) {
    replace(Navigator.prototype, name, (native, self, args) => {
      const devices = devicesOf(args[0]);
      if (devices === "" || args.length < 3) return apply(native, self, args);
      ask(devices, () => apply(native, self, args));
    });
  }
}
