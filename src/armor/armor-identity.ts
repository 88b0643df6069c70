import { recordOf } from "../base/record.ts";
import type { FpIdentityKind } from "./armor-vocabulary.ts";

/** A screen as pages read it. */
export interface ScreenSpec {
  readonly w: number;
  readonly h: number;
  readonly dpr: number;
}

/** The traits of a device that an identity shows. */
export class IdentityValues extends recordOf<{
  readonly uaPlatform: string;
  readonly osVersion: string;
  readonly screen: ScreenSpec;
  readonly fontSet: string;
  readonly fontCount: number;
  readonly webglVendor: string;
  readonly webglRenderer: string;
  readonly cores: number;
  readonly memoryGb: number;
  readonly mics: number;
  readonly cams: number;
  readonly timezone: string | null;
  /** The most preferred one first. */
  readonly languages: readonly string[] | null;
}>() {
  toJson(): Record<string, unknown> {
    const { w, h, dpr } = this.screen;
    return {
      uaPlatform: this.uaPlatform,
      osVersion: this.osVersion,
      screen: { w, h, dpr },
      fontSet: this.fontSet,
      fontCount: this.fontCount,
      webglVendor: this.webglVendor,
      webglRenderer: this.webglRenderer,
      cores: this.cores,
      memoryGb: this.memoryGb,
      mics: this.mics,
      cams: this.cams,
      timezone: this.timezone,
      languages: this.languages,
    };
  }
}

/** A device that sites may be shown. Its id tells it apart, nothing else. */
export class ArmorIdentity extends recordOf<{
  readonly id: string;
  /** Shown for fixed identities; the built-in ones are called by their kind. */
  readonly name: string;
  readonly kind: FpIdentityKind;
  /** Decides the noise and, for a made-up device, its traits. Only fixed identities have one. */
  readonly seed: string | null;
  /** The real device has none. */
  readonly values: IdentityValues | null;
  /** Which tabs it is for, in free words. Kept as it was read. */
  readonly binding: string;
}>() {
  copyWith(changes: { readonly id?: string; readonly seed?: string; readonly values?: IdentityValues }): ArmorIdentity {
    return new ArmorIdentity({ ...this, ...changes });
  }

  toJson(): Record<string, unknown> {
    const { id, name, kind, seed, values, binding } = this;
    return { id, name, kind, ...(seed !== null && { seed }), ...(values && { values: values.toJson() }), binding };
  }
}

export const defaultIdentityValues = new IdentityValues({
  uaPlatform: "Android",
  osVersion: "15",
  screen: { w: 412, h: 915, dpr: 2.625 },
  fontSet: "android",
  fontCount: 20,
  webglVendor: "Google Inc. (Qualcomm)",
  webglRenderer: "ANGLE (Qualcomm, Adreno (TM) 730, OpenGL ES 3.2)",
  cores: 8,
  memoryGb: 4,
  mics: 1,
  cams: 2,
  timezone: "Asia/Shanghai",
  languages: ["zh-CN", "en"],
});

/** The identity in use until a person chooses another one. */
export const autoIdentity = new ArmorIdentity({
  id: "auto",
  name: "auto",
  kind: "auto",
  seed: null,
  binding: "",
  values: defaultIdentityValues,
});

/** Shows sites the real device. */
export const realIdentity = new ArmorIdentity({
  id: "real",
  name: "real",
  kind: "real",
  seed: null,
  values: null,
  binding: "",
});
