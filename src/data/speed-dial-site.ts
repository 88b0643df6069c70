/** A site that the home page offers: pinned by the user or often visited. */
export interface SpeedDialSite {
  readonly url: string;
  readonly title: string;
  readonly pinned: boolean;
}

export type PinResult = "ok" | "invalidUrl" | "duplicate" | "full";
