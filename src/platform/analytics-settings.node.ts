/*
 * Checks the keys for analytics given as JSON, and uses them to describe the account and to
 * decrypt a remote configuration with AES-256-GCM. Malformed keys are rejected on reading, with an
 * error that names the field. The settings class gets its keys from a function that it asks anew
 * on each call, and it keeps no copy.
 */
import { createDecipheriv } from "node:crypto";
import { decodeBase64Lenient } from "../formats/base64.ts";
import { decodeUtf8 } from "../formats/utf8.ts";
import type { AnalyticsAccount, AnalyticsSettings, FallbackDomains } from "./analytics-settings.ts";

export interface AnalyticsKeys {
  readonly appId: string;
  /** The key that decrypts a configuration, 32 bytes as base64; null where none is to be fetched. */
  readonly configKey: string | null;
  readonly fallback: FallbackDomains | null;
}

/**
 * An encrypted configuration is laid out as IV, ciphertext and tag: of 50 bytes, the first 12 are
 * the IV, the last 16 the tag and the 22 between them the ciphertext.
 */
const [IV_BYTES, TAG_BYTES, KEY_BYTES] = [12, 16, 32];

/**
 * Reads a file of settings, and fails when one of its values can't be right:
 *
 *     { "app_id": "ABCD-123", "config_key": "…", "fallback": { "salt": "…", "label": "r", "domain": "example.com" } }
 *
 * The domain must be the operator's own: its names take reports when no other server can be reached.
 */
export function readAnalyticsKeys(text: string): AnalyticsKeys {
  // The cast proves nothing about the values, so each one is tested below. A missing optional
  // field becomes null, the same as an explicit null.
  const { app_id: appId, config_key: configKey = null, fallback = null } = JSON.parse(text) as Record<string, unknown>;
  if (typeof appId !== "string" || !/^[A-Z]{4}-\d{3}$/.test(appId)) {
    throw new Error('"app_id" must be four capital letters, "-" and three digits');
  }
  if (configKey !== null && (typeof configKey !== "string" || decodeBase64Lenient(configKey)?.length !== KEY_BYTES)) {
    throw new Error(`"config_key" must be ${KEY_BYTES} bytes as base64`);
  }
  if (fallback === null) return { appId, configKey, fallback };
  // A fallback of the wrong type, such as a number, yields undefined fields here and fails the
  // check below.
  const { salt, label, domain } = fallback as Record<string, unknown>;
  // Accepts parts of letters, digits and hyphens joined by single dots: "r" and "example.com"
  // pass, "a..b" and ".com" don't.
  const isName = (part: unknown) => typeof part === "string" && /^[a-z0-9-]+(\.[a-z0-9-]+)*$/i.test(part);
  if (typeof salt !== "string" || salt === "" || !isName(label) || !isName(domain)) {
    throw new Error('"fallback" must have a "salt", and a "label" and a "domain" to make names of');
  }
  return { appId, configKey, fallback: { salt, label: label as string, domain: domain as string } };
}

export class NodeAnalyticsSettings implements AnalyticsSettings {
  readonly #findKeys: () => Promise<AnalyticsKeys | null>;

  constructor(findKeys: () => Promise<AnalyticsKeys | null>) {
    this.#findKeys = findKeys;
  }

  async account(): Promise<AnalyticsAccount | null> {
    const keys = await this.#findKeys();
    // Tells only whether there is a configuration key; the key itself stays in this class.
    return keys && { appId: keys.appId, hasKey: keys.configKey !== null, fallback: keys.fallback };
  }

  async decryptRemoteConfig(configuration: string): Promise<string> {
    const key = decodeBase64Lenient((await this.#findKeys())?.configKey ?? "");
    // Without keys, or with a null `configKey`, the call ends here as well.
    if (key?.length !== KEY_BYTES) throw new Error("Decryption failed: Key must be 32 bytes for AES-256");
    const bytes = decodeBase64Lenient(configuration.trim());
    // This only makes sure of a whole IV. Input of 12 to 27 bytes gets past it and fails at
    // `setAuthTag`, since fewer than 16 bytes are left for the tag.
    if (!bytes || bytes.length < IV_BYTES) {
      throw new Error("Decryption failed: Invalid ciphertext: too short (need at least 12 bytes for IV)");
    }
    try {
      const decipher = createDecipheriv("aes-256-gcm", key, bytes.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES });
      // The IV is cut off first, so that the tag of a short input can't reach back into it.
      decipher.setAuthTag(bytes.subarray(IV_BYTES).subarray(-TAG_BYTES));
      // `final` throws when the tag doesn't match, so no unverified text is returned. The tag must
      // be set before it.
      const plain = Buffer.concat([decipher.update(bytes.subarray(IV_BYTES, -TAG_BYTES)), decipher.final()]);
      const text = decodeUtf8(plain);
      if (text === null) throw new Error("no UTF-8");
      return text;
    } catch (cause) {
      // Wrong key, altered data and text that is no UTF-8 all get this message; `cause` tells them
      // apart.
      throw new Error("Decryption failed: GCM 校验失败（密钥错误、IV/密文格式不符或数据被篡改）。", { cause });
    }
  }
}
