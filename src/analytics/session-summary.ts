/*
 * Sums up one session in a single event and hands it to a sender. The figures come from sources
 * that other code keeps up to date, so the report has to run while these still hold the ending
 * session, before they start anew. For the length of the send the shared identity answers with
 * that session's id; afterwards it answers as before, whether the send worked or not.
 */
import { sha256Hex } from "../formats/hashes.ts";
import type { AnalyticsSessionManager } from "./analytics-session-manager.ts";
import { type DeviceEnvironment, intField, textField } from "./device-environment.ts";
import type { EnvelopeIdentity } from "./event-envelope.ts";
import { type EventJson, LibraryEvent, sortedJson } from "./library-event.ts";
import type { PageStayTracker } from "./page-stay-tracker.ts";
import type { SessionSummaryCollector } from "./session-summary-collector.ts";

/** Nobody measures how people scroll and touch. */
const unmeasured = {
  scroll_total_count: 0,
  scroll_total_distance_px: 0,
  scroll_up_count: 0,
  scroll_down_count: 0,
  scroll_direction_change_count: 0,
  first_scroll_delay_ms: -1,
  max_scroll_depth_percent: -1,
  is_reach_bottom: -1,
  content_height: -1,
  touch_total_count: 0,
  swipe_total_count: 0,
  long_press_total_count: 0,
  pinch_total_count: 0,
  first_interaction_delay_ms: -1,
};

export class SessionSummaryEvent extends LibraryEvent {
  constructor(identity: EnvelopeIdentity, payload: EventJson) {
    super(identity, "app_session_summary", payload, [sortedJson(payload)]);
  }
}

export interface SummarySources {
  readonly identity: EnvelopeIdentity;
  readonly sessions: AnalyticsSessionManager;
  readonly stays: PageStayTracker;
  readonly collector: SessionSummaryCollector;
  readonly environment: DeviceEnvironment;
}

/** Reports a session that is about to end: what it sends still belongs to it. */
export function reportSessionSummary(sources: SummarySources, send: (event: LibraryEvent) => void): void {
  const { identity, sessions } = sources;
  const { sessionId } = identity;
  const { id } = sessions;
  // The id is read once and held fast, so an event built during the send can't pick up a later
  // one. This lasts only until `send` returns: work that it puts off finds the former function
  // back in place.
  identity.sessionId = () => id;
  try {
    // The figures are gathered inside the `try` as well, so a source that throws costs the summary
    // but doesn't stop the caller.
    send(new SessionSummaryEvent(identity, summaryOf(sources)));
  } catch {
    // The new session begins all the same.
  } finally {
    identity.sessionId = sessionId;
  }
}

function summaryOf({ sessions, stays, collector, environment }: SummarySources): EventJson {
  const { startedAt, sessionEndTime: endedAt } = sessions;
  const { counts } = stays;
  const { currentDeviceEnv: current } = environment;
  const integer = (key: string) => intField(current[key], -1);
  const brightness = integer("screen_brightness");
  const [signature, activeSensors] = collector.sensorSignature(brightness);
  // Start and end are cut to whole seconds, but the duration comes from the milliseconds: 1,500 to
  // 3,400 gives 1, 3 and 1,900. An end before the start counts as 0. A session without a path gets
  // an empty hash, not the hash of an empty text.
  return {
    session_start_ts: Math.floor(startedAt / 1000),
    session_end_ts: Math.floor(endedAt / 1000),
    session_duration_ms: Math.max(endedAt - startedAt, 0),
    event_count_total: counts.events,
    business_event_count: counts.businessEvents,
    foreground_count: counts.foregrounds,
    background_count_in_sid: counts.backgrounds,
    page_count: counts.visitedPages.size,
    page_view_count: counts.pageViews,
    page_click_count: 0,
    network_change_count: counts.networkChanges,
    session_end_reason: "idle",
    last_event_name: counts.lastEventName,
    orientation: textField(current.orientation, ""),
    screen_brightness: brightness,
    volume: integer("volume"),
    is_screen_on: integer("is_screen_on"),
    battery_level: integer("battery_level"),
    is_charging: integer("is_charging"),
    battery_state: textField(current.battery_state, "unknown"),
    sensor_signature: signature,
    sensor_count_active: activeSensors,
    ...unmeasured,
    page_stay_list: stays.exportStays(endedAt),
    behavior_sequence_hash: counts.path.length === 0 ? "" : sha256Hex(counts.path.join("|")),
  };
}
