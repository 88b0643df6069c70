import { HookSlot } from "./hook-slot.ts";

/** What a member can be rewarded for. */
export type MemberEventName = "search_submitted" | "drive_opened" | "media_played" | "content_shared" | "ai_asked";

/** The queue of member events installs itself here; without one nothing is recorded. */
export const memberEventRecorder = new HookSlot<(name: MemberEventName, subject: string | null) => void>();

/** `subject` says what was shared or played, so that the same thing ten times doesn't count ten times. */
export function recordMemberEvent(name: MemberEventName, subject: string | null = null): void {
  memberEventRecorder.current?.(name, subject);
}
