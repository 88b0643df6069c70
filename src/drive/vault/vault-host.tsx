import { useEffect, useState } from "react";
import { endToast } from "../../kit/overlays/toasts.tsx";
import { setScreenProtected } from "../../platform/app-shell.ts";
import { appLifecycle } from "../../toolkit/app-lifecycle.ts";
import { systemClock } from "../../toolkit/clock.ts";
import { pictures } from "../../toolkit/pictures.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { DriveFolderListPage } from "../drive-folder-list-page.tsx";
import type { DriveParts } from "../drive-parts.ts";
import { closePagesAbove } from "../drive-screen.tsx";
import { lockInBackground } from "./background-lock.ts";
import { DriveVaultPage } from "./vault-page.tsx";

/** The private space: its door and, once that is open, its files. Leaving it locks it, and so does a while out of sight. */
export function DriveVaultHost({ drive, lockDelayMs }: { drive: DriveParts; lockDelayMs: number }) {
  const { api } = drive;
  const { privatePictures } = drive.shell;
  const context = useUiContext();
  const session = useValue(api.vault);
  const [hasEntered, setHasEntered] = useState(false);
  const isOpen = hasEntered && session !== null;

  useEffect(
    () => () => {
      void api.lockVault();
      protectScreen(false);
    },
    [api],
  );

  useEffect(() => {
    if (!isOpen) return;
    const timing = { lifecycle: appLifecycle, clock: systemClock, delayMs: lockDelayMs };
    const endWatch = lockInBackground(timing, () => void api.lockVault());
    // The space may be locked by the server, by a change of the account, or by the watch above.
    const endFollowing = api.vault.subscribe(() => {
      if (api.vault.value !== null) return;
      closePagesAbove(context);
      setHasEntered(false);
    });
    return () => {
      endWatch();
      endFollowing();
      // The toast may name a private file.
      endToast(context);
      protectScreen(false);
      for (const key of privatePictures) pictures.evict(key);
      privatePictures.clear();
    };
  }, [api, privatePictures, context, isOpen, lockDelayMs]);

  const enter = () => {
    protectScreen(true);
    setHasEntered(true);
  };
  if (!isOpen) return <DriveVaultPage api={api} onUnlocked={enter} />;
  return <DriveFolderListPage drive={drive} vaultRootId={session.rootId} />;
}

/** Keeps the screen out of screenshots, on devices that can. */
function protectScreen(on: boolean): void {
  setScreenProtected(on).catch(() => {});
}
