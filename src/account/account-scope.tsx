/*
 * Puts the account manager and the pane of the account's home into the UI context, from which the
 * functions below read them back. While the scope is mounted, it also passes each resume of the
 * app on to the manager.
 */
import { type ComponentType, type ReactNode, useEffect, useMemo } from "react";
import type { AppLifecycle } from "../toolkit/app-lifecycle.ts";
import { contextKey, type UiContext } from "../toolkit/ui-context.ts";
import { Provide, useProvided } from "../toolkit/ui-context.tsx";
import type { AccountManager } from "./account-manager.ts";
import type { AccountUser } from "./account-user.ts";

interface Accounts {
  readonly manager: AccountManager;
  /** What the account's home shows to a signed-in person. */
  readonly Pane: ComponentType<{ user: AccountUser }>;
}

/**
 * Not exported, so other modules get at the value through the functions below.
 */
const AccountsKey = contextKey<Accounts>("the account manager");

/** Gives the accounts to all screens, and tells them when the app comes to the front. */
export function AccountScope(props: Accounts & { lifecycle: AppLifecycle; children: ReactNode }) {
  const { manager, Pane, lifecycle, children } = props;
  useEffect(() => lifecycle.onResume(async () => void (await manager.onAppResumed())), [manager, lifecycle]);
  // Keeps the same object while both parts stay the same, so that a mere re-render gives the
  // readers no new value.
  const accounts = useMemo(() => ({ manager, Pane }), [manager, Pane]);
  return (
    <Provide of={AccountsKey} value={accounts}>
      {children}
    </Provide>
  );
}

/**
 * Takes the context as an argument and calls no hook, so it also works outside rendering.
 */
export function accountManagerOf(context: UiContext): AccountManager {
  return context.read(AccountsKey).manager;
}

export function useAccountManager(): AccountManager {
  return useProvided(AccountsKey).manager;
}

export function useAccountPane(): Accounts["Pane"] {
  return useProvided(AccountsKey).Pane;
}
