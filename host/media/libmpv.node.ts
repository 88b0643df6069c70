import koffi from "koffi";

const mpv = koffi.load("libmpv.so.2");
const libc = koffi.load("libc.so.6");

const Event = koffi.struct("mpv_event", { id: "int", error: "int", request: "uint64_t", data: "void *" });
const Property = koffi.struct({ name: "str", format: "int", data: "void *" });
const LogMessage = koffi.struct({ prefix: "str", level: "str", text: "str", severity: "int" });
const Hook = koffi.struct({ name: "str", id: "uint64_t" });
const FileStart = koffi.struct({ entry: "int64_t" });
const FileEnd = koffi.struct({ reason: "int", error: "int", entry: "int64_t" });

const create = mpv.func("void *mpv_create()");
const setOption = mpv.func("int mpv_set_option_string(void *, str, str)");
const initialize = mpv.func("int mpv_initialize(void *)");
const destroy = mpv.func("void mpv_terminate_destroy(void *)");
const runCommand = mpv.func("int mpv_command(void *, const char **)");
const setProperty = mpv.func("int mpv_set_property_string(void *, str, str)");
const getProperty = mpv.func("void *mpv_get_property_string(void *, str)");
const free = mpv.func("void mpv_free(void *)");
const observe = mpv.func("int mpv_observe_property(void *, uint64_t, str, int)");
const requestLog = mpv.func("int mpv_request_log_messages(void *, str)");
const waitEvent = mpv.func("mpv_event *mpv_wait_event(void *, double)");
const onWakeup = mpv.func("void mpv_set_wakeup_callback(void *, void *, void *)");
const addHook = mpv.func("int mpv_hook_add(void *, uint64_t, str, int)");
const continueAfterHook = mpv.func("int mpv_hook_continue(void *, uint64_t)");
const errorText = mpv.func("str mpv_error_string(int)");
const createRenderer = mpv.func("int mpv_render_context_create(_Out_ void **, void *, void *)");
const onPicture = mpv.func("void mpv_render_context_set_update_callback(void *, void *, void *)");
const updateRenderer = mpv.func("uint64_t mpv_render_context_update(void *)");
const drawPicture = mpv.func("int mpv_render_context_render(void *, void *)");
const freeRenderer = mpv.func("void mpv_render_context_free(void *)");

// mpv's threads may only call C. They post a semaphore, and one thread of koffi waits for it.
const postSemaphore = libc.symbol("sem_post");
const post = libc.func("int sem_post(void *)");
const wait = libc.func("int sem_wait(void *)");
const tryWait = libc.func("int sem_trywait(void *)");
const initSemaphore = libc.func("int sem_init(void *, int, unsigned int)");

const STRING = 1;
/** What draws a film upright, by its rotation mark. */
const turns: Readonly<Record<number, string>> = {
  90: "lavfi=[transpose=1]",
  180: "lavfi=[hflip,vflip]",
  270: "lavfi=[transpose=2]",
};
/** Built-in scripts, whose threads could outlive the library. They aren't the same in all versions. */
const scripts = ["load-stats-overlay", "load-osd-console", "load-console", "load-auto-profiles", "load-select", "osc"];

export type MpvEvent =
  | { readonly type: "property"; readonly name: string; readonly value: string | null }
  | { readonly type: "log"; readonly level: string; readonly prefix: string; readonly text: string }
  /** `entry` is the number of what was opened, as "playlist/0/id" has it. */
  | { readonly type: "start"; readonly entry: string }
  | { readonly type: "end"; readonly entry: string; readonly error: string | null }
  /** "loaded": the film has been opened. "sought": a seek has begun. "shown": its first picture, or the first after a seek. */
  | { readonly type: "loaded" | "sought" | "shown" };

export interface MpvListener {
  hear(event: MpvEvent): void;
  /** mpv has told all that it had to tell for now. Reasons of failures come behind the failures themselves. */
  heardAll(): void;
  /** There is a picture, or the old one must be drawn again: answer each call with `draw`. */
  pictureReady(): void;
}

/** Memory for one picture, with room for a head in front of its pixels. */
export class Surface {
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
  /** Where mpv finds all that it needs to draw here. */
  readonly params: bigint;
  readonly #params: RenderParams;

  constructor(width: number, height: number, headLength: number) {
    this.width = width;
    this.height = height;
    const length = headLength + width * 4 * height;
    const memory = new Uint8Array(length + 64);
    // The first pixel at an address that suits fast code.
    const start = Number(-(koffi.address(memory) + BigInt(headLength)) & 63n);
    this.bytes = memory.subarray(start, start + length);
    this.#params = new RenderParams([
      [SW_SIZE, [width, height]],
      [SW_FORMAT, [RGBA, 0]],
      [SW_STRIDE, [width * 4, 0]],
      [SW_POINTER, koffi.address(this.bytes) + BigInt(headLength)],
      [BLOCK_FOR_TARGET_TIME, [0]],
    ]);
    this.params = this.#params.address;
  }
}

const API_TYPE = 1;
const BLOCK_FOR_TARGET_TIME = 12;
const SKIP_RENDERING = 13;
const SW_SIZE = 17;
const SW_FORMAT = 18;
const SW_STRIDE = 19;
const SW_POINTER = 20;
/** The text "sw". */
const SOFTWARE = 0x7773;
/** The text "rgba". Its documented sister "rgb0" leaves the pixels transparent. */
const RGBA = 0x61626772;

/** A list of parameters as mpv reads it, in memory that stays where it is. */
class RenderParams {
  readonly address: bigint;
  /** Kept here, since memory that nobody holds is freed. Much smaller buffers may also be moved. */
  readonly #memory = new Uint8Array(512);

  /** A bigint is an address, numbers are stored and pointed at. */
  constructor(params: readonly (readonly [type: number, value: readonly number[] | bigint])[]) {
    const view = new DataView(this.#memory.buffer);
    const start = koffi.address(this.#memory);
    for (const [i, [type, value]] of params.entries()) {
      const place = 256 + i * 16;
      const isAddress = typeof value === "bigint";
      if (!isAddress) for (const [at, number] of value.entries()) view.setUint32(place + at * 4, number, true);
      view.setInt32(i * 16, type, true);
      view.setBigUint64(i * 16 + 8, isAddress ? value : start + BigInt(place), true);
    }
    this.address = start;
  }
}

const drawingIntoMemory = new RenderParams([[API_TYPE, [SOFTWARE]]]);
const skipping = new RenderParams([
  [SKIP_RENDERING, [1]],
  [BLOCK_FOR_TARGET_TIME, [0]],
]);

/**
 * One player of libmpv, whose pictures are drawn into memory.
 *
 * libmpv ends its process when something goes badly wrong in it, so this belongs into a process of its own.
 */
export class Mpv {
  readonly #handle: bigint;
  readonly #renderer: bigint;
  readonly #semaphore = koffi.alloc("char", 32);
  readonly #listener: MpvListener;
  #isOpen = true;

  constructor(options: Readonly<Record<string, string>>, listener: MpvListener) {
    this.#listener = listener;
    this.#handle = create();
    if (!this.#handle) throw new Error("libmpv doesn't start: numbers must be written with a decimal point");
    for (const name of scripts) setOption(this.#handle, name, "no");
    for (const [name, value] of Object.entries(options)) check(setOption(this.#handle, name, value), name);
    requestLog(this.#handle, "warn");
    check(initialize(this.#handle), "start");
    const made: bigint[] = [0n];
    check(createRenderer(made, this.#handle, drawingIntoMemory.address), "renderer");
    this.#renderer = made[0]!;
    addHook(this.#handle, 0, "on_preloaded", 0);
    initSemaphore(this.#semaphore, 0, 0);
    onWakeup(this.#handle, postSemaphore, this.#semaphore);
    onPicture(this.#renderer, postSemaphore, this.#semaphore);
    process.once("exit", this.close);
    this.#listen();
  }

  /** Draws the current picture; with null mpv only goes on to the next one. */
  draw(surface: Surface | null): void {
    if (this.#isOpen) drawPicture(this.#renderer, surface ? surface.params : skipping.address);
  }

  command(...words: readonly string[]): boolean {
    return this.#isOpen && runCommand(this.#handle, [...words, null]) >= 0;
  }

  set(name: string, value: string): boolean {
    return this.#isOpen && setProperty(this.#handle, name, value) >= 0;
  }

  /** Lists and records come as JSON. */
  get(name: string): string | null {
    const text = this.#isOpen ? getProperty(this.#handle, name) : null;
    if (!text) return null;
    const value: string = koffi.decode.string(text);
    free(text);
    return value;
  }

  observe(...names: readonly string[]): void {
    for (const name of names) observe(this.#handle, 0, name, STRING);
  }

  /** Ends the player. Its parts must go in this order, and nothing may be asked of libmpv afterwards. */
  readonly close = (): void => {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    process.off("exit", this.close);
    freeRenderer(this.#renderer);
    destroy(this.#handle);
    post(this.#semaphore);
  };

  #listen(): void {
    wait.async(this.#semaphore, () => {
      if (!this.#isOpen) {
        koffi.free(this.#semaphore);
        return;
      }
      while (tryWait(this.#semaphore) === 0);
      this.#listen();
      for (let event = this.#nextEvent(); event !== null; event = this.#nextEvent()) {
        if (event) this.#listener.hear(event);
      }
      this.#listener.heardAll();
      if (this.#isOpen && Number(updateRenderer(this.#renderer)) & 1) this.#listener.pictureReady();
    });
  }

  /** Null when there are no more, undefined for one that nobody needs. */
  #nextEvent(): MpvEvent | undefined | null {
    if (!this.#isOpen) return null;
    const { id, data } = koffi.decode(waitEvent(this.#handle, 0), Event);
    switch (id) {
      case 0:
        return null;
      case 2: {
        const { level, prefix, text } = koffi.decode(data, LogMessage);
        return { type: "log", level, prefix, text: text.trim() };
      }
      case 6:
        return { type: "start", entry: String(koffi.decode(data, FileStart).entry) };
      case 7: {
        const { entry, error } = koffi.decode(data, FileEnd);
        return { type: "end", entry: String(entry), error: error < 0 ? errorText(error) : null };
      }
      case 8:
        return { type: "loaded" };
      case 20:
        return { type: "sought" };
      case 21:
        return { type: "shown" };
      case 22: {
        const { name, format, data: value } = koffi.decode(data, Property);
        return { type: "property", name, value: format === STRING ? koffi.decode(value, "str") : null };
      }
      case 25:
        this.#turnUpright(koffi.decode(data, Hook).id);
    }
    return undefined;
  }

  /** Films of phones lie on their side. mpv's own turning ends the process where it draws into memory. */
  #turnUpright(hook: bigint): void {
    const tracks: { type: string; "demux-rotation"?: number }[] = JSON.parse(this.get("track-list") ?? "[]");
    const turn = tracks.find(({ type }) => type === "video")?.["demux-rotation"] ?? 0;
    this.set("file-local-options/vf", turns[turn] ?? "");
    continueAfterHook(this.#handle, hook);
  }
}

function check(result: number, what: string): void {
  if (result < 0) throw new Error(`libmpv, ${what}: ${errorText(result)}`);
}
