import { type RegionSpec, regions } from "../platform/engine/regions.ts";
import type { ScreenSpec } from "./armor-identity.ts";
import { type ArmorLevel, type FpItem, type FpMode, fpItems } from "./armor-vocabulary.ts";

export interface GpuSpec {
  readonly vendor: string;
  readonly renderer: string;
}

export interface HardwareSpec {
  readonly cores: number;
  readonly memoryGb: number;
}

export interface MediaSpec {
  readonly mics: number;
  readonly cams: number;
}

/**
 * The traits of believable devices of one platform.
 *
 * Identities are drawn by position: adding or moving an entry would change the devices that people have.
 */
export interface ProfilePools {
  /** The name by which sites know the platform. */
  readonly uaPlatform: string;
  readonly osVersions: readonly string[];
  readonly fontSet: string;
  readonly fontCount: number;
  readonly screens: readonly ScreenSpec[];
  readonly gpus: readonly GpuSpec[];
  readonly hw: readonly HardwareSpec[];
  readonly regions: readonly RegionSpec[];
  readonly media: readonly MediaSpec[];
}

export type ItemModes = Readonly<Record<FpItem, FpMode>>;

const standardModes: ItemModes = {
  canvas: "noise",
  webgl: "noise",
  audio: "noise",
  fonts: "unify",
  screen: "unify",
  hw: "unify",
  tz: "pass",
  lang: "pass",
  rtc: "noise",
  media: "noise",
  hints: "unify",
  ua: "unify",
};
const strictModes: ItemModes = { ...standardModes, tz: "unify", lang: "unify" };
const openModes = Object.fromEntries(fpItems.map((item) => [item, "pass"])) as ItemModes;

/** What the armor can do on a platform, and how its devices look. */
export class PlatformProfile {
  readonly id: "windows" | "macos" | "android" | "ios";
  /** The items that can be protected here; of all others sites read the real value. */
  readonly items: ReadonlySet<FpItem>;
  readonly standard = standardModes;
  readonly strict = strictModes;
  readonly pool: ProfilePools;

  constructor(id: PlatformProfile["id"], items: readonly FpItem[], pool: ProfilePools) {
    this.id = id;
    this.items = new Set(items);
    this.pool = pool;
  }

  modesForLevel(level: ArmorLevel): ItemModes {
    return { off: openModes, standard: this.standard, strict: this.strict }[level];
  }
}

const allButFonts = fpItems.filter((item) => item !== "fonts");

const windowsProfile = new PlatformProfile("windows", fpItems, {
  uaPlatform: "Windows",
  osVersions: ["10", "11"],
  fontSet: "win",
  fontCount: 42,
  screens: [
    { w: 1920, h: 1080, dpr: 1 },
    { w: 1920, h: 1080, dpr: 1.25 },
    { w: 2560, h: 1440, dpr: 1 },
    { w: 1366, h: 768, dpr: 1 },
    { w: 1536, h: 864, dpr: 1.25 },
  ],
  gpus: [
    {
      vendor: "Google Inc. (Intel)",
      renderer: "ANGLE (Intel, Intel(R) UHD Graphics 620 Direct3D11 vs_5_0 ps_5_0, D3D11)",
    },
    {
      vendor: "Google Inc. (NVIDIA)",
      renderer: "ANGLE (NVIDIA, NVIDIA GeForce RTX 3060 Direct3D11 vs_5_0 ps_5_0, D3D11)",
    },
    {
      vendor: "Google Inc. (AMD)",
      renderer: "ANGLE (AMD, AMD Radeon RX 6600 Direct3D11 vs_5_0 ps_5_0, D3D11)",
    },
  ],
  hw: [
    { cores: 4, memoryGb: 8 },
    { cores: 8, memoryGb: 8 },
    { cores: 8, memoryGb: 16 },
    { cores: 12, memoryGb: 16 },
    { cores: 16, memoryGb: 16 },
    { cores: 16, memoryGb: 32 },
  ],
  regions,
  media: [
    { mics: 1, cams: 1 },
    { mics: 1, cams: 0 },
    { mics: 2, cams: 1 },
  ],
});

const macosProfile = new PlatformProfile("macos", fpItems, {
  uaPlatform: "macOS",
  osVersions: ["14", "15"],
  fontSet: "mac",
  fontCount: 51,
  screens: [
    { w: 1440, h: 900, dpr: 2 },
    { w: 1512, h: 982, dpr: 2 },
    { w: 1728, h: 1117, dpr: 2 },
    { w: 2560, h: 1440, dpr: 2 },
  ],
  gpus: ["M1", "M2", "M3"].map((chip) => ({
    vendor: "Google Inc. (Apple)",
    renderer: `ANGLE (Apple, ANGLE Metal Renderer: Apple ${chip}, Unspecified Version)`,
  })),
  hw: [
    { cores: 8, memoryGb: 8 },
    { cores: 8, memoryGb: 16 },
    { cores: 10, memoryGb: 16 },
    { cores: 12, memoryGb: 32 },
  ],
  regions,
  media: [
    { mics: 1, cams: 1 },
    { mics: 1, cams: 0 },
  ],
});

/** The profile from which identities are made, and by which the armor decides. */
export const androidProfile = new PlatformProfile("android", allButFonts, {
  uaPlatform: "Android",
  osVersions: ["13", "14", "15"],
  fontSet: "android",
  fontCount: 20,
  screens: [
    { w: 412, h: 915, dpr: 2.625 },
    { w: 360, h: 800, dpr: 3 },
    { w: 393, h: 873, dpr: 2.75 },
    { w: 384, h: 832, dpr: 2.8125 },
  ],
  gpus: [
    { vendor: "Google Inc. (Qualcomm)", renderer: "ANGLE (Qualcomm, Adreno (TM) 730, OpenGL ES 3.2)" },
    { vendor: "Google Inc. (Qualcomm)", renderer: "ANGLE (Qualcomm, Adreno (TM) 650, OpenGL ES 3.2)" },
    { vendor: "Google Inc. (ARM)", renderer: "ANGLE (ARM, Mali-G78, OpenGL ES 3.2)" },
  ],
  hw: [
    { cores: 8, memoryGb: 4 },
    { cores: 8, memoryGb: 6 },
    { cores: 8, memoryGb: 8 },
    { cores: 8, memoryGb: 12 },
  ],
  regions,
  media: [
    { mics: 1, cams: 2 },
    { mics: 1, cams: 1 },
  ],
});

const iosProfile = new PlatformProfile("ios", allButFonts, {
  uaPlatform: "iOS",
  osVersions: ["17", "18"],
  fontSet: "ios",
  fontCount: 30,
  screens: [
    { w: 390, h: 844, dpr: 3 },
    { w: 393, h: 852, dpr: 3 },
    { w: 430, h: 932, dpr: 3 },
    { w: 375, h: 812, dpr: 3 },
  ],
  gpus: [{ vendor: "Apple Inc.", renderer: "Apple GPU" }],
  hw: [
    { cores: 6, memoryGb: 4 },
    { cores: 6, memoryGb: 6 },
    { cores: 6, memoryGb: 8 },
  ],
  regions,
  media: [
    { mics: 1, cams: 2 },
    { mics: 1, cams: 1 },
  ],
});

export const platformProfiles: readonly PlatformProfile[] = [windowsProfile, macosProfile, androidProfile, iosProfile];

/** Null for a platform that nobody knows. */
export function profileForPlatform(uaPlatform: string): PlatformProfile | null {
  return platformProfiles.find(({ pool }) => pool.uaPlatform === uaPlatform) ?? null;
}
