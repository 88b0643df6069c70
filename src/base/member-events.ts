import { HookSlot } from "./hook-slot.ts";

/** What a member can be rewarded for. */
export type MemberEventName = "search_submitted" | "drive_opened" | "media_played" | "content_shared" | "ai_asked";

/** The queue of member events installs itself here; without one nothing is recorded. */
export const memberEventRecorder = new HookSlot<(name: MemberEventName) => void>();

export function recordMemberEvent(name: MemberEventName): void {
  memberEventRecorder.current?.(name);
}
