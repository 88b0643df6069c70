import type { Messenger } from "./messenger.ts";
import { MethodChannel } from "./method-channel.ts";
import { MissingHandlerError, PlatformCallError } from "./platform-call-error.ts";
import { StandardCodec } from "./standard-codec.ts";

/**
 * The native shell around the app: what a phone offers beside the page engine.
 *
 * There is one for the whole app, so these are plain functions. Where a shell lacks a method, or there is no shell at
 * all, they answer null or false; only `vaultRead` and `vaultSave` fail then. Other errors go to the caller unless a
 * comment says otherwise.
 */

export const APP_SHELL_CHANNEL = "app_shell";

export interface DeviceInfo {
  readonly name: string;
  readonly type: string;
}

/** The texts of the device's own question for a finger, a face or a code. */
export interface AuthenticationTexts {
  readonly title: string;
  readonly cancel: string;
}

const codec = new StandardCodec({ maps: "objects" });
let channel: MethodChannel | null = null;
let isHandlerInstalled = false;
let drainLaunchUrls: (() => unknown) | null = null;
let networkChanged: (() => unknown) | null = null;

/** Sets the connection to the shell: once at the start of the app, and in tests for each new shell. */
export function connectAppShell(messenger: Messenger | null): void {
  channel = messenger && new MethodChannel(messenger, APP_SHELL_CHANNEL, codec);
  isHandlerInstalled = false;
  drainLaunchUrls = null;
  networkChanged = null;
}

/** Lets the shell call the app; later calls do nothing. */
export function installAppShellHandler(): void {
  if (isHandlerInstalled || !channel) return;
  isHandlerInstalled = true;
  channel.setHandler(onAppShellCall);
}

/** Takes a call of the shell to the app. Unknown methods are ignored. */
export function onAppShellCall(method: string): null {
  const hook = method === "launchUrlArrived" ? drainLaunchUrls : method === "networkChanged" ? networkChanged : null;
  hook?.();
  return null;
}

/** Sets what runs when another app hands over an address; null while no browser page is there to take it. */
export function setLaunchDrainHook(drain: (() => unknown) | null): void {
  drainLaunchUrls = drain;
}

/** The app's private files directory; null without a shell: whatever keeps files stays off then. */
export async function appFilesDir(): Promise<string | null> {
  return textOrNull(await callOr("filesDir", null, null));
}

/** The name and the kind of this device; after a failure of any kind, "" and "unknown". */
export async function fetchDeviceInfo(): Promise<DeviceInfo> {
  const answer = (await invoke("deviceInfo").catch(() => null)) as Record<string, unknown> | null;
  return { name: textOrNull(answer?.name) ?? "", type: textOrNull(answer?.type) ?? "unknown" };
}

/** The next address that another app has handed over; null when none is left. The app decides what it opens. */
export async function takeLaunchUrl(): Promise<string | null> {
  return textOrNull(await callOr("takeLaunchUrl", null, null));
}

/** A code that came with the installation; any error counts as none. */
export async function takeInstallCode(): Promise<string | null> {
  return textOrNull(await invoke("takeInstallCode").catch(() => null));
}

/** Calls `onChange` whenever the device's connections change, where the shell can tell. */
export async function watchNetwork(onChange: () => unknown): Promise<void> {
  networkChanged = onChange;
  installAppShellHandler();
  await invoke("watchNetwork", true).catch(() => null);
}

/** How the device is connected: "wifi", "ethernet", "mobile", "vpn", "bluetooth" or "other"; null when nobody knows. */
export async function connectionKinds(): Promise<readonly string[] | null> {
  const answer = await callOr("connectionKinds", null, null);
  return Array.isArray(answer) && answer.length > 0 ? answer.map(String) : null;
}

export async function openNetworkSettings(): Promise<void> {
  await callOr("openNetworkSettings", null, null);
}

/** Free bytes where the app keeps its files; null when nobody knows. */
export async function freeBytes(): Promise<number | null> {
  try {
    const answer = await callOr("freeBytes", null, null);
    return typeof answer === "bigint" || typeof answer === "number" ? Number(answer) : null;
  } catch (error) {
    if (error instanceof PlatformCallError) return null;
    throw error;
  }
}

/** Keeps the screen out of screenshots and of the list of recent apps. */
export async function setScreenProtected(on: boolean): Promise<void> {
  await callOr("setScreenProtected", { on }, null);
}

/** Null when the device has no such role: then nothing about it is shown. */
export async function isDefaultBrowser(): Promise<boolean | null> {
  const answer = await callOr("isDefaultBrowser", null, null);
  return typeof answer === "boolean" ? answer : null;
}

export function requestDefaultBrowser(): Promise<boolean> {
  return ask("requestDefaultBrowser");
}

/** Leaves the app without ending it. False when the shell can't: the caller then closes the app. */
export async function moveToBackground(): Promise<boolean> {
  return (await callOr("moveToBackground", null, missing)) !== missing;
}

/** Shows the downloads of the device itself. */
export function openDownloads(): Promise<boolean> {
  return ask("openDownloads");
}

/** Opens a finished download with another app. */
export function openFile(path: string): Promise<boolean> {
  return ask("openFile", { path });
}

export function share(text: string, subject: string | null = null): Promise<boolean> {
  return ask("share", { text, subject });
}

/** The kept secret, once the person has proved who they are; null when there is none or they cancelled. */
export async function vaultRead(texts: AuthenticationTexts): Promise<string | null> {
  return textOrNull(await invoke("vaultRead", { ...texts }));
}

/** Keeps a secret behind the device's authentication. */
export async function vaultSave(key: string, texts: AuthenticationTexts): Promise<void> {
  await invoke("vaultSave", { key, ...texts });
}

export async function vaultClear(): Promise<void> {
  await callOr("vaultClear", null, null);
}

export function vaultHas(): Promise<boolean> {
  return ask("vaultHas");
}

/** Whether this device can keep a secret behind its authentication. */
export function vaultAvailable(): Promise<boolean> {
  return ask("vaultAvailable");
}

const missing = Symbol("missing");

async function invoke(method: string, argument: unknown = null): Promise<unknown> {
  if (!channel) throw new MissingHandlerError(`no app shell for ${method}`);
  return channel.invoke(method, argument);
}

async function callOr(method: string, argument: unknown, whenMissing: unknown): Promise<unknown> {
  try {
    return await invoke(method, argument);
  } catch (error) {
    if (error instanceof MissingHandlerError) return whenMissing;
    throw error;
  }
}

async function ask(method: string, argument: unknown = null): Promise<boolean> {
  return (await callOr(method, argument, false)) === true;
}

function textOrNull(value: unknown): string | null {
  return typeof value === "string" ? value : null;
}
