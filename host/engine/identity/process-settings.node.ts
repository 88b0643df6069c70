import type { CdpSession } from "../chromium/cdp-connection.node.ts";

export interface ProcessSettings {
  /** "" for the machine's own. */
  readonly timezoneId: string;
  /** How scripts write dates and numbers that don't ask for a language; "" for the machine's own. */
  readonly locale: string;
}

/**
 * Time zone and language belong to Chromium's processes, and several pages may share one. Only the first of their
 * sessions can set them, until it ends or its page goes elsewhere: then they fall back, and those that stand by set
 * them anew.
 *
 * Chromium refuses to set a second language, even the same one. To set the same zone a second time seems to work, but
 * doesn't.
 */
const sessions = new Map<CdpSession, ProcessSettings>();
const standingBy = new Set<CdpSession>();

export function setForProcess(session: CdpSession, settings: ProcessSettings): void {
  const old = sessions.get(session);
  if (old?.timezoneId === settings.timezoneId && old.locale === settings.locale) return;
  if (!old) session.onEnd(() => forget(session));
  sessions.set(session, settings);
  send(session, settings);
}

function send(session: CdpSession, { timezoneId, locale }: ProcessSettings): void {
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
