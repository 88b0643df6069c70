import type { AccountManager } from "../account/account-manager.ts";
import { AccountProfileApi } from "../account/account-profile-api.ts";
import { fileInDir } from "../base/file-in-dir.ts";
import type { Platform } from "../platform/platform.ts";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import type { Clock } from "../toolkit/clock.ts";
import { debugPrint, errorText } from "../toolkit/error-reporter.ts";
import { BroadcastStream, type EventStream } from "../toolkit/event-stream.ts";
import type { ActivityServices } from "./activity-bridge.ts";
import { BenefitApi } from "./benefit-api.ts";
import { MemberApi } from "./member-api.ts";
import { MemberEventQueue } from "./member-event-queue.ts";
import type { MemberServices } from "./member-services.ts";
import type { MemberSnapshot } from "./member-snapshot.ts";
import { PointsExchange } from "./points-exchange.ts";
import { ActivityRedeemRecords } from "./redeem-records.ts";

/** The services for a member's points, which live as long as the app. */
export interface Member extends ActivityServices {
  /** For the member's own pages. */
  readonly services: MemberServices;
  /** Tells when an exchange has given the signed-in member something. */
  readonly entitlementChanges: EventStream<void>;
  /** What the home page shows of the member's points; null until it is known. */
  readonly snapshot: ValueNotifier<MemberSnapshot | null>;
  /** Null where the app has no files of its own. */
  readonly events: Promise<MemberEventQueue | null>;
}

export function startMember(options: {
  readonly platform: Pick<Platform, "files">;
  readonly accounts: AccountManager;
  readonly clock: Clock;
  readonly lifecycle: AppLifecycle;
  /** For the app's own files. */
  readonly filesDir: string | null;
  /** Whether the app has ads that somebody could want to be without. */
  readonly hasAds?: boolean;
}): Member {
  const { platform, accounts, clock, lifecycle, filesDir, hasAds } = options;
  const { files } = platform;
  const { client, currentUser } = accounts;
  const api = new MemberApi(client, { hasAds });
  const benefits = new BenefitApi(client);
  const profile = new AccountProfileApi(client);
  const services = { profile, member: api, benefits, deviceId: () => accounts.ensureSyncDeviceId() };
  const entitlementChanges = new BroadcastStream<void>();
  const snapshot = new ValueNotifier<MemberSnapshot | null>(null);
  const common = { api, benefits, services, clock, entitlementChanges, snapshot };
  if (filesDir === null) return { ...common, exchange: null, events: Promise.resolve(null) };
  const records = new ActivityRedeemRecords(fileInDir(filesDir, "activity_redeem_records.json"), files);
  const exchange = new PointsExchange({
    api,
    records,
    clock,
    currentUser: () => userKeyOf(accounts),
    onExchanged: () => entitlementChanges.add(),
  });
  const send = (event: string, id: string) => api.postEvent(event, id);
  const events = MemberEventQueue.open(fileInDir(filesDir, "member_events.json"), {
    files,
    clock,
    lifecycle,
    currentUser,
    send,
  }).then(
    (queue) => {
      queue.installInApp();
      return queue;
    },
    (error: unknown) => {
      debugPrint(`started without member events: ${errorText(error)}`);
      return null;
    },
  );
  return { ...common, exchange, events };
}

/** The id by which the app's own pages and records know an account; null while nobody is signed in. */
export function userKeyOf({ currentUser }: Pick<AccountManager, "currentUser">): string | null {
  return currentUser.value && String(currentUser.value.id);
}
