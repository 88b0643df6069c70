/*
 * Describes a reward by kind and amount and words it in the language of the request. A new kind
 * must get its label here to compile.
 */
import type { Benefit } from "../accounts/entitlements.node.ts";
import type { CloudRequest } from "../cloud-request.node.ts";

export interface Reward {
  readonly kind: "points" | Benefit;
  /** Points, days or gigabytes. */
  readonly amount: number;
}

/** In Chinese and English. They stand alone or after "You got". */
const labels: Readonly<Record<Reward["kind"], (amount: number) => [string, string]>> = {
  points: (amount) => [`${amount} 积分`, `${amount} points`],
  no_ads: (days) => [`${days} 天免广告`, `${days} days without ads`],
  vip: (days) => [`${days} 天 VIP`, `${days} days of VIP`],
  storage: (amount) => [`${amount} GB 网盘空间`, `${amount} GB more drive space`],
};

/**
 * 10 of kind `storage` reads "10 GB more drive space" in English.
 */
export function rewardJson({ kind, amount }: Reward, request: CloudRequest) {
  return { kind, amount, label: request.pick(...labels[kind](amount)) };
}
