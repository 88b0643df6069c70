/*
 * Shows the way into the private space. The page first loads whether a password is set and whether
 * this device can keep, and has, a key; until then it shows skeleton rows, or an error with a
 * retry. `Door` then offers to set a password, to enter it, or to use the stored key. These ways
 * share `run`, which guards against a second attempt, shows errors and reports success through
 * `onUnlocked`.
 */
import { useEffect, useState } from "react";
import { hasErrorCode } from "../../backend/api-exception.ts";
import { driveLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NTextField } from "../../kit/content/controls/text-field.tsx";
import { useProblem } from "../../kit/content/controls/use-problem.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { NSkeleton } from "../../kit/shells/skeleton.tsx";
import { NStatusPanel } from "../../kit/shells/status-panel.tsx";
import { vaultAvailable, vaultClear, vaultHas, vaultRead, vaultSave } from "../../platform/app-shell.ts";
import { ValueNotifier } from "../../toolkit/change-notifier.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { DriveApi, DriveVaultUnlock } from "../drive-api.ts";
import { driveErrorMessage } from "../drive-error-texts.ts";
import styles from "./vault-page.module.css";
import { LONGEST_VAULT_PASSWORD, newPasswordProblem } from "./vault-rules.ts";

interface VaultState {
  readonly isSetUp: boolean;
  /** Whether this device knows fingers or faces. */
  readonly canRemember: boolean;
  /** Whether it has a key for this space. */
  readonly hasKey: boolean;
}

/** The door of the private space. `onUnlocked` runs once it is open. */
export function DriveVaultPage({ api, onUnlocked }: { api: DriveApi; onUnlocked: () => void }) {
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  const [state, setState] = useState<VaultState | null>(null);
  const [loadError, setLoadError] = useState<unknown>(null);
  const [tries, setTries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new try loads it again.
  useEffect(() => {
    let isWanted = true;
    // A rejection without a value is stored as true, because a null `loadError` reads as still
    // loading.
    loadState(api).then(
      (loaded) => isWanted && setState(loaded),
      (error: unknown) => isWanted && setLoadError(error ?? true),
    );
    // An answer that comes after the page has gone, or after a newer try has begun, is dropped.
    return () => {
      isWanted = false;
    };
  }, [api, tries]);

  // Clearing the error brings the skeleton rows back while `state` is still null; the new number
  // makes the effect run again.
  const retry = () => {
    setLoadError(null);
    setTries(tries + 1);
  };
  return (
    <NPageScaffold title={texts.pick("私密空间", "Private space")} horizon>
      {state ? (
        <Door api={api} state={state} onUnlocked={onUnlocked} onKeyLost={() => setState({ ...state, hasKey: false })} />
      ) : loadError ? (
        <NStatusPanel
          icon={glyphs.lock}
          message={driveErrorMessage(texts, loadError)}
          primaryLabel={texts.pick("重试", "Retry")}
          onPrimary={retry}
        />
      ) : (
        [0, 1, 2].map((row) => <NSkeleton key={row} />)
      )}
    </NPageScaffold>
  );
}

/**
 * Catches nothing, so a failure of one of these calls ends in the error panel. The device is asked
 * for a key only if it can remember one; otherwise `hasKey` is false.
 */
async function loadState(api: DriveApi): Promise<VaultState> {
  const { setUp: isSetUp } = await api.fetchVaultStatus();
  const canRemember = await vaultAvailable();
  return { isSetUp, canRemember, hasKey: canRemember && (await vaultHas()) };
}

function Door(props: { api: DriveApi; state: VaultState; onUnlocked: () => void; onKeyLost: () => void }) {
  const { api, state, onUnlocked, onKeyLost } = props;
  const { isSetUp, canRemember, hasKey } = state;
  const context = useUiContext();
  const texts = driveLocalizationsOf(context);
  // Created once through the initializer, so what was typed survives each new render. A space that
  // is set up uses only the first field.
  const [fields] = useState(() => [new ValueNotifier(""), new ValueNotifier("")] as const);
  const [password, again] = fields;
  // Names the way in that is under way: only its button shows as busy, but the fields are disabled
  // for both.
  const [busyWith, setBusyWith] = useState<"password" | "key" | null>(null);
  const [message, setMessage] = useProblem(fields);
  const prompt = {
    title: texts.pick("验证后解锁私密空间", "Verify to unlock the private space"),
    cancel: texts.pick("取消", "Cancel"),
  };

  // Makes one attempt. `unlock` gives true when the space is open and false when it ended without
  // opening and without an error, in which case a message it has set itself stays. What it throws
  // becomes the message, unless the page has closed.
  async function run(what: "password" | "key", unlock: () => Promise<boolean>) {
    if (busyWith) return;
    setBusyWith(what);
    setMessage(null);
    try {
      if (!(await unlock())) return;
      // The page has closed, and nobody would see that the space is open.
      if (!context.mounted) void api.lockVault();
      else onUnlocked();
    } catch (error) {
      if (context.mounted) setMessage(driveErrorMessage(texts, error));
    } finally {
      if (context.mounted) setBusyWith(null);
    }
  }

  const unlockWith = (request: () => Promise<DriveVaultUnlock>) =>
    run("password", async () => {
      // A null key means that there is nothing to store. Saving is awaited, so `onUnlocked` comes
      // only after it has succeeded or failed.
      const { deviceKey } = await request();
      // Without a stored key the password still opens the space.
      if (deviceKey !== null) await vaultSave(deviceKey, prompt).catch(() => {});
      return true;
    });

  function unlock() {
    // An empty field sends no request and shows no message.
    if (password.value === "") return;
    // A key is requested only if the device can remember one and has none. After `forgetKey` has
    // cleared `hasKey`, the next unlock by password asks for a new one.
    return unlockWith(() => api.unlockVault({ password: password.value, remember: canRemember && !hasKey }));
  }

  function setUp() {
    const problem = newPasswordProblem(texts, password.value, again.value);
    // Set even when it is null, which removes the message of the attempt before.
    setMessage(problem);
    if (problem !== null) return;
    return unlockWith(() => api.setUpVault(password.value, canRemember));
  }

  // `onKeyLost` clears `hasKey` in the page's state, which takes away the key button even if
  // clearing the store has failed.
  const forgetKey = async () => {
    await vaultClear().catch(() => {});
    if (context.mounted) onKeyLost();
  };
  const unlockWithKey = () =>
    run("key", async () => {
      const deviceKey = await vaultRead(prompt);
      if (deviceKey === null) {
        // The key is still there, so the person has changed their mind.
        if (await vaultHas()) return false;
        // The store has no key although the page was showing the button for it. `Door` stays
        // mounted when `hasKey` changes, so the message set below remains visible beside the
        // password field.
        await forgetKey();
        if (context.mounted) {
          setMessage(
            texts.pick("指纹解锁已失效，请用密码解锁", "Fingerprint unlock is no longer valid. Use your password"),
          );
        }
        return false;
      }
      try {
        await api.unlockVault({ deviceKey });
        return true;
      } catch (error) {
        // A revoked key would be refused again, so it is forgotten. After other errors, such as a
        // lost connection, it stays for another try. Either way the error goes on to `run`, which
        // shows it.
        if (hasErrorCode(error, "vault_device_revoked")) await forgetKey();
        throw error;
      }
    });

  const about = texts.pick(
    "这里的文件不会出现在搜索、最近、分类和回收站里，也不能分享。",
    "Files in here stay out of search, recent, categories and trash, and cannot be shared.",
  );
  const common = { obscure: true, maxLength: LONGEST_VAULT_PASSWORD, enabled: busyWith === null };
  // The note at the foot says one minute in fixed text, whereas the delay itself is the
  // `lockDelayMs` given to `DriveVaultHost`: whoever changes one must change the other. The same
  // goes for the 4–32 in the label and the limits in the vault rules.
  return (
    <div className={styles.page}>
      <div className={styles.seal}>
        <NIcon glyph={glyphs.shield} size={40} />
      </div>
      <p className={styles.about}>
        {isSetUp ? about : texts.pick("第一次使用，先设一个密码。", "First time here: set a password. ") + about}
      </p>
      <div className={styles.form}>
        {isSetUp ? (
          <NTextField
            {...common}
            key="password"
            controller={password}
            label={texts.pick("密码", "Password")}
            error={message}
            onSubmitted={unlock}
          />
        ) : (
          <>
            <NTextField
              {...common}
              key="new password"
              controller={password}
              label={texts.pick("设置 4–32 位密码", "Set a password (4–32 characters)")}
              inputAction="next"
            />
            <NTextField
              {...common}
              key="again"
              controller={again}
              label={texts.pick("再输一次", "Enter it again")}
              note={texts.pick("请记好密码，现在还不能自助找回", "Keep it safe: it cannot be recovered yet")}
              error={message}
              onSubmitted={setUp}
            />
          </>
        )}
        <NActionButton
          label={isSetUp ? texts.pick("解锁", "Unlock") : texts.pick("设置并进入", "Set and enter")}
          filled
          busy={busyWith === "password"}
          onPressed={isSetUp ? unlock : setUp}
        />
        {isSetUp && hasKey && (
          <NActionButton
            label={texts.pick("用指纹或面容解锁", "Unlock with fingerprint or face")}
            busy={busyWith === "key"}
            onPressed={unlockWithKey}
          />
        )}
        <p className={styles.note}>
          {texts.pick(
            "离开这个页面立刻上锁，切到后台 1 分钟后上锁",
            "Locks as soon as you leave this page, or after 1 minute in the background",
          )}
        </p>
      </div>
    </div>
  );
}
