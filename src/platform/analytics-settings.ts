/** Names of report servers that change every day, for when the configured ones can't be reached. */
export interface FallbackDomains {
  readonly salt: string;
  /** The first part of each name, and the domain at its end. */
  readonly label: string;
  readonly domain: string;
}

/** For whom this copy of the app reports. */
export interface AnalyticsAccount {
  readonly appId: string;
  /** Whether an encrypted configuration can be read. */
  readonly hasKey: boolean;
  readonly fallback: FallbackDomains | null;
}

/** What a deployment decides about reports. Its key stays on the host. */
export interface AnalyticsSettings {
  /** Null where no reports are wanted. */
  account(): Promise<AnalyticsAccount | null>;
  /** The text of an encrypted configuration; fails when it isn't one, or was made with another key. */
  decryptRemoteConfig(configuration: string): Promise<string>;
}
