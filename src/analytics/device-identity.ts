import { fileInDir } from "../base/file-in-dir.ts";
import { membersOf } from "../formats/json.ts";
import type { Files } from "../platform/files.ts";
import type { Messenger } from "../platform/messenger.ts";
import { MethodChannel } from "../platform/method-channel.ts";
import { StandardCodec } from "../platform/standard-codec.ts";
import type { Clock } from "../toolkit/clock.ts";
import { computeDeviceFingerprint } from "./device-environment.ts";
import type { EventJson } from "./library-event.ts";

const codec = new StandardCodec({ maps: "objects" });

/**
 * What tells this device from others: made once and kept in files, unless the native side has something better.
 *
 * A file that can't be read now fails the step: made anew, the device would be another one from then on.
 */
export class DeviceIdentity {
  readonly #files: Files;
  readonly #clock: Clock;
  readonly #directory: string;
  readonly #native: MethodChannel;

  constructor(files: Files, clock: Clock, directory: string, messenger: Messenger) {
    this.#files = files;
    this.#clock = clock;
    this.#directory = directory;
    this.#native = new MethodChannel(messenger, "analytics_sdk", codec);
  }

  async resolveDeviceId(): Promise<string> {
    const native = await this.#native.invoke("getDeviceId").catch(() => null);
    if (typeof native === "string" && native.trim() !== "") return native.trim();
    return this.#stored(
      "analytics_device_id.txt",
      (text) => text !== "",
      () => crypto.randomUUID(),
    );
  }

  /** When the library was started for the first time, in seconds since 1970. */
  async resolveActivationTime(): Promise<number> {
    const now = () => String(Math.floor(this.#clock.now() / 1000));
    return Number(await this.#stored("analytics_sdk_activation_time.txt", (text) => /^0*[1-9]\d*$/.test(text), now));
  }

  /** "" before the first one has been made. */
  readPersistedFingerprint(): Promise<string> {
    return this.#read("analytics_device_fingerprint.txt");
  }

  /** The stored fingerprint, or one made of `environment`. Once made it stays, whatever changes about the device. */
  resolveDeviceFingerprint(environment: EventJson): Promise<string> {
    const make = () => computeDeviceFingerprint(environment);
    return this.#stored("analytics_device_fingerprint.txt", (text) => text !== "", make);
  }

  /** What only the native side knows of the device. */
  async fetchPlatformFields(): Promise<EventJson> {
    const answer = await this.#native.invoke("getSdkInitPlatformFields").catch(() => null);
    return Object.fromEntries(Object.entries(membersOf(answer) ?? {}).filter(([, value]) => value !== null));
  }

  async #read(name: string): Promise<string> {
    return ((await this.#files.readText(fileInDir(this.#directory, name))) ?? "").trim();
  }

  async #stored(name: string, isValid: (text: string) => boolean, make: () => string): Promise<string> {
    const known = await this.#read(name);
    if (isValid(known)) return known;
    const made = make();
    await this.#files.writeAtomic(fileInDir(this.#directory, name), made);
    return made;
  }
}
