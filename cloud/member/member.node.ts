/*
 * Sets up the parts of the member rewards once and merges their routes into one table. They share
 * one `MemberServices`, so they work on the same database, points and limits. The summary and the
 * hub are put together here, because they draw on several parts at once.
 */
import type { Subject } from "../subject.node.ts";
import { CheckIns } from "./check-ins.node.ts";
import { exchangeRoutes } from "./exchanges.node.ts";
import { Invitations } from "./invitations.node.ts";
import { MemberServices } from "./member-services.node.ts";
import { Messages } from "./messages.node.ts";
import { growthFor, levelOf } from "./points.node.ts";
import { rulesFor } from "./rules.ts";
import { Tasks } from "./tasks.node.ts";

/** What members earn by using the app, and what they get for it. */
export const member: Subject = (cloud) => {
  const services = new MemberServices(cloud);
  const { points, limits } = services;
  const messages = new Messages(services);
  // Check-ins need the invitations, since a first check-in pays for one, and these need the
  // messages to tell the inviter. So the order follows what each constructor takes.
  const invitations = new Invitations(services, messages);
  const checkIns = new CheckIns(services, invitations);
  const tasks = new Tasks(services, checkIns, invitations);

  const summaryOf = (account: string) => {
    const { points: balance, growth } = points.of(account);
    const level = levelOf(growth);
    return {
      points: balance,
      level,
      ...cloud.entitlements.tierOf(account),
      growth,
      next_level_threshold: growthFor(level + 1),
    };
  };

  // In the points entries a delta of -20 is a "spend" and keeps its sign, while zero counts as a
  // "grant". The spreads come last, so a route key used twice would silently replace the earlier
  // one.
  return {
    "GET /api/v1/member/summary": ({ session }) => summaryOf(session.account),

    "GET /api/v1/member/hub": (request) => {
      const { account } = request.session;
      return {
        ...summaryOf(account),
        sign: checkIns.calendarFor(request, account),
        tasks: tasks.listsFor(request, account),
      };
    },

    "GET /api/v1/member/public/rules": (request) => rulesFor(request, limits),

    "GET /api/v1/benefit/points": ({ session }) => ({ balance: { amount_minor: points.of(session.account).points } }),

    "GET /api/v1/benefit/points/entries": (request) =>
      services.page(
        request,
        (before, limit) => points.entries(request.session.account, before, limit),
        ({ id, delta, balance, at }) => ({
          id: String(id),
          kind: delta < 0 ? "spend" : "grant",
          delta_minor: delta,
          balance_after_minor: balance,
          at: new Date(at).toISOString(),
        }),
      ),

    ...checkIns.routes(),
    ...tasks.routes(),
    ...exchangeRoutes(services, messages),
    ...invitations.routes(),
    ...messages.routes(),
  };
};
