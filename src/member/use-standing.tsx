import { useCallback, useEffect, useRef, useState } from "react";
import type { AccountUser } from "../account/account-user.ts";
import { logFailure } from "../toolkit/error-reporter.ts";
import type { MemberApi } from "./member-api.ts";
import type { MemberLevel } from "./member-records.ts";

interface Standing {
  readonly level: MemberLevel | null;
  /** How many messages are unread. */
  readonly unread: number | null;
}

const unknown: Standing = { level: null, unread: null };

/** What was last shown, and to whom: the same person sees it at once when they come again. */
let last = { user: 0n, standing: unknown };

/** A member's level and unread messages. What can't be read keeps its last value. */
export function useStanding(api: MemberApi, { id }: AccountUser): Standing & { refresh(): Promise<void> } {
  const [standing, setStanding] = useState(() => (last.user === id ? last.standing : unknown));
  const run = useRef(0);
  const refresh = useCallback(async () => {
    const own = ++run.current;
    const show = (news: Partial<Standing>) => {
      if (own === run.current) setStanding((old) => ({ ...old, ...news }));
    };
    const readings = [
      api.summary().then((level) => show({ level })),
      api.unreadCount().then((unread) => show({ unread })),
    ];
    for (const reading of readings) logFailure(reading, "member's standing not read: ");
    await Promise.allSettled(readings);
  }, [api]);
  useEffect(() => {
    void refresh();
    return () => {
      run.current++;
    };
  }, [refresh]);
  useEffect(() => {
    last = { user: id, standing };
  }, [id, standing]);
  return { ...standing, refresh };
}
