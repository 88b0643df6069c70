import type { CdpSession } from "../chromium/cdp-connection.node.ts";
import type { ToldDevice } from "./identity-document.ts";

/**
 * Time zone and language belong to Chromium's processes, and several pages may share one. Only the first of their
 * sessions can set them, until it ends or its page goes elsewhere: then they fall back, and those that stand by set
 * them anew.
 *
 * Chromium refuses to set a second language, even the same one. To set the same zone a second time seems to work, but
 * doesn't.
 */
const sessions = new Map<CdpSession, ToldDevice>();
const standingBy = new Set<CdpSession>();

export function setForProcess(session: CdpSession, device: ToldDevice): void {
  const old = sessions.get(session);
  if (old?.timezone === device.timezone && old.languages[0] === device.languages[0]) return;
  if (!old) session.onEnd(() => forget(session));
  sessions.set(session, device);
  send(session, device);
}

function send(session: CdpSession, { timezone: timezoneId, languages: [locale = ""] }: ToldDevice): void {
  const standBy = () => {
    if (!session.ended) standingBy.add(session);
  };
  session.send("Emulation.setTimezoneOverride", { timezoneId }).catch(standBy);
  session.send("Emulation.setLocaleOverride", { locale }).catch(standBy);
}

function forget(session: CdpSession): void {
  sessions.delete(session);
  standingBy.delete(session);
  retryStandingBy();
}

/** To be called when a page has gone elsewhere: it may have left a process that others share, or come into one. */
export function renewForProcess(session: CdpSession): void {
  standingBy.add(session);
  retryStandingBy();
}

/** Has the sessions that stand by try again. */
function retryStandingBy(): void {
  const waiting = [...standingBy];
  standingBy.clear();
  for (const session of waiting) send(session, sessions.get(session)!);
}
