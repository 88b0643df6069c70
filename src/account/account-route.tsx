import { type ReactNode, useLayoutEffect } from "react";
import { TrackedPage } from "../reporting/tracked-page.tsx";
import type { Navigator, Route, RouteSpec, UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";

/** A page that "requiresLogin" closes when its session breaks; the "accountHome" offers to sign in again. */
export type SessionRouteKind = "requiresLogin" | "accountHome";

interface LivePage {
  readonly kind: SessionRouteKind;
  readonly route: Route<unknown>;
  readonly navigator: Navigator;
}

const livePages = new Set<LivePage>();

/** A page of the account, named in the reports. */
export function accountPage<R = void>(name: string, page: ReactNode, kind?: SessionRouteKind): RouteSpec<R> {
  return {
    name,
    build: () => (
      <TrackedPage pageName={name}>
        {kind && <LivePageMark kind={kind} />}
        {page}
      </TrackedPage>
    ),
  };
}

function LivePageMark({ kind }: { kind: SessionRouteKind }) {
  const { route, navigator } = useUiContext();
  useLayoutEffect(() => {
    const page = { kind, route: route!, navigator };
    livePages.add(page);
    return () => {
      livePages.delete(page);
    };
  }, [kind, route, navigator]);
  return null;
}

/** Closes all pages that are of no use without a session. */
export function closeSignedInAccountPages(): void {
  for (const { kind, route, navigator } of Array.from(livePages)) if (kind === "requiresLogin") navigator.remove(route);
}

export function isAccountHomeOpen(): boolean {
  return [...livePages].some(
    ({ kind, route, navigator }) => kind === "accountHome" && navigator.routes.includes(route),
  );
}

/** Whether the page of this context is open: it may be on its way out while it is still to be seen. */
export function isPageOpen({ mounted, route, navigator }: UiContext): boolean {
  return mounted && route !== null && navigator.routes.includes(route);
}

/** Closes the page of this context with a result, unless the person was faster. */
export function closePage<R>(context: UiContext, result?: R): void {
  const { navigator, route } = context;
  if (!isPageOpen(context)) return;
  navigator.popUntil((other) => other === route);
  navigator.pop(result);
}
