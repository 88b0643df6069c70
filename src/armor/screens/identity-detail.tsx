/*
 * Draws the page of one identity as four cards: a head with the actions, a check of its values,
 * its log of changes, and what a site reads item by item. The cards work out their contents from
 * the controller and the identity while rendering and keep no state of their own. Only the head
 * card changes anything: it asks the person first, then calls the controller, and reports a
 * refusal or a finished deletion through the callbacks in its props. After each wait for a dialog
 * it checks that the page is still mounted before it touches the controller.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { showConfirmDialog } from "../../kit/overlays/dialogs.tsx";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { systemClock } from "../../toolkit/clock.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import type { ArmorIdentity } from "../armor-identity.ts";
import { armorLabelsOf, armorStanceFor, fpItems } from "../armor-vocabulary.ts";
import { ArmorFigure } from "../figure/armor-figure.tsx";
import { ArmorFigureStage } from "../figure/armor-figure-stage.tsx";
import { consistencyCheckLabel, consistencyChecks, consistencyFindings } from "../identity-consistency.ts";
import { avatarSpecOf } from "./armor-avatar-spec.ts";
import { ArmorGlassPanel } from "./armor-glass-panel.tsx";
import styles from "./identity-detail.module.css";
import { changeText, changeTimeText, identityItemValue, realValueText } from "./identity-texts.ts";
import { ArmorStatusPill, FpModeBadge, IdentityTag } from "./marks.tsx";
import { identityKindDescription } from "./overview-texts.ts";
import { lossWith, switchIdentity } from "./switch-identity.tsx";

interface DetailProps {
  readonly armor: ArmorController;
  readonly identity: ArmorIdentity;
}

interface ActionProps extends DetailProps {
  /** Called when the armor refuses what the person has confirmed. */
  readonly onRefused: () => void;
  /**
   * Called once the controller has accepted the deletion, just before the toast. Neither a refusal
   * nor a cancelled dialog gets here.
   */
  readonly onDeleted: () => void;
}

/**
 * The callbacks go to the first card alone, as the other three only read.
 */
export function IdentityDetail(props: ActionProps) {
  const { armor, identity } = props;
  return (
    <div className={styles.layout}>
      <IdentityCard {...props} />
      <div className={styles.pair}>
        <ConsistencyCheckCard identity={identity} />
        <IdentityChangeLogCard armor={armor} identity={identity} />
      </div>
      <IdentityDetailsCard armor={armor} identity={identity} />
    </div>
  );
}

/**
 * Reforging and deleting are offered for fixed identities only. While the armor is read-only the
 * buttons stay in place but get null instead of an action, so a new button that changes something
 * needs the same guard.
 */
function IdentityCard({ armor, identity, onRefused, onDeleted }: ActionProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { settings, activeIdentity, isArmorReadOnly } = armor;
  const { level } = settings;
  const { id, kind, seed } = identity;
  // Worked out against the active identity, so spec.inUse decides three things together: the tag
  // beside the name, which main button is shown, and whether deleting has to ask about losses
  // first.
  const spec = avatarSpecOf(texts, identity, activeIdentity.id);
  const inUse = texts.pick("使用中", "使用中", "In use");
  const reforgeLabel = texts.pick("重铸", "重鑄", "Reforge");
  const deleteLabel = texts.pick("删除", "刪除", "Delete");

  // Confirms, then swaps the seed under the same id. Success shows no message from here; only a
  // refusal is reported.
  async function reforge() {
    const { name } = identity;
    const message = texts.pick(
      "会换一套新的种子，网站读到的画布、音频等特征都会变。用这套身份登录过的网站，可能需要重新登录。",
      "會換一套新的種子，網站讀到的畫布、音訊等特徵都會變。用這套身份登入過的網站，可能需要重新登入。",
      "This swaps in a new seed, so canvas, audio and other traits sites read will change. Sites you signed in to with this identity may ask you to sign in again.",
    );
    const title = texts.pick(`重铸「${name}」？`, `重鑄「${name}」？`, `Reforge “${name}”?`);
    const isSure = await showConfirmDialog(context, message, { title, confirmLabel: reforgeLabel });
    // The order of the conditions matters. A cancelled dialog or a page that has gone stops before
    // reforgeIdentity is called, so onRefused runs only when the controller itself said no.
    if (isSure && context.mounted && !armor.reforgeIdentity(id)) onRefused();
  }

  // Deletes in up to two waits: first the loss, if the identity is in use, then the confirmation.
  // The controller is not asked to delete before both are through.
  async function remove() {
    const { name } = identity;
    // Deleting the identity in use means going back to the automatic one, so the loss is asked for
    // a switch to "auto". An identity that is not in use skips the wait and has an empty loss.
    const loss = spec.inUse ? await lossWith("auto", context, armor) : "";
    // Null ends the deletion quietly, without a dialog and without onRefused. An empty string must
    // go on, so this can't become a plain test for a falsy value: that would stop the deletion of
    // every identity that is not in use.
    if (loss === null) return;
    const message = texts.pick(
      "用它登录过的网站会一并退出登录，网站存下的数据也会删掉。删除后无法恢复；正在用它的话会回到「自动」。",
      "用它登入過的網站會一併登出，網站存下的資料也會刪掉。刪除後無法恢復；正在用它的話會回到「自動」。",
      "Its sign-ins and all that sites have stored with it go, too. This can't be undone. If it is in use, you'll go back to “Auto”.",
    );
    const title = texts.pick(`删除「${name}」？`, `刪除「${name}」？`, `Delete “${name}”?`);
    // The loss becomes a paragraph of its own below the message. When it is empty, the two line
    // breaks would be left hanging at the end, and trim takes them off.
    const isSure = await showConfirmDialog(context, `${message}\n\n${loss}`.trim(), {
      title,
      confirmLabel: deleteLabel,
    });
    // The page may have gone while the dialog was open. Then the identity stays, even if the
    // person said yes.
    if (!isSure || !context.mounted) return;
    // A refusal leaves here, so the page is not told of a deletion and no toast claims one.
    if (!armor.deleteIdentity(id)) return onRefused();
    onDeleted();
    // The name was taken before the first wait, so the toast doesn't need to look up an identity
    // that is already deleted.
    showToast(context, texts.pick(`已删除「${name}」`, `已刪除「${name}」`, `“${name}” has been deleted`));
  }

  // The figure shows the identity of this page at the current level, not the one in use, so it can
  // differ from what sites are getting now. The seed is compared with null, so a seed of 0 would
  // still be shown as #0. The warning about the level is left out for the real device, whose rows
  // aren't a preview of anything.
  return (
    <ArmorGlassPanel>
      <div className={styles.head}>
        <div className={styles.figure}>
          <ArmorFigureStage radius={16}>
            <ArmorFigure
              framing="bust"
              modes={armor.resolver().modesFor(identity, level)}
              stance={armorStanceFor(identity, level)}
              motionLevel={0}
            />
          </ArmorFigureStage>
        </div>
        <div className={styles.words}>
          <div className={styles.name}>
            <h2>{spec.name}</h2>
            {spec.inUse && <IdentityTag text={inUse} highlighted={kind === "real"} />}
          </div>
          <p>{identityKindDescription(texts, kind)}</p>
        </div>
      </div>
      <p className={styles.info}>
        {texts.pick("绑定：", "繫結：", "Bound to: ")}
        {spec.subtitle}
        {seed !== null && texts.pick(` · 种子 #${seed}`, ` · 種子 #${seed}`, ` · seed #${seed}`)}
        {level === "off" && kind !== "real" && (
          <>
            {" · "}
            <span className={styles.warning}>
              {texts.pick(
                "防护等级为「关闭」，下面是开启后会用的值",
                "防護等級為「關閉」，下面是開啟後會用的值",
                "Protection is Off; these are the values used once it is on",
              )}
            </span>
          </>
        )}
      </p>
      <div className={styles.actions}>
        {spec.inUse ? (
          <NDesktopButton kind="secondary" label={texts.pick("已在使用", "已在使用", "In use")} onPressed={null} />
        ) : (
          <NDesktopButton
            kind="primary"
            label={texts.pick("切换到这套", "切換到這套", "Use this one")}
            onPressed={isArmorReadOnly ? null : () => switchIdentity(context, armor, identity)}
          />
        )}
        {kind === "fixed" && (
          <>
            <NDesktopButton
              kind="secondary"
              icon={glyphs.refreshCw}
              label={reforgeLabel}
              onPressed={isArmorReadOnly ? null : reforge}
            />
            <NDesktopButton
              kind="danger"
              icon={glyphs.trash2}
              label={deleteLabel}
              onPressed={isArmorReadOnly ? null : remove}
            />
          </>
        )}
      </div>
    </ArmorGlassPanel>
  );
}

function ConsistencyCheckCard({ identity: { kind, values } }: Pick<DetailProps, "identity">) {
  const texts = pagesLocalizationsOf(useUiContext());
  const title = texts.pick("自洽检查", "自洽檢查", "Consistency check");
  // The real device leaves before its values are looked at. The hook above has already run by
  // then, as hooks must run in the same order on every render.
  if (kind === "real") {
    return (
      <ArmorGlassPanel title={title}>
        <p className={styles.quiet}>
          {texts.pick("真实设备不需要检查", "真實裝置不需要檢查", "The real device needs no check")}
        </p>
      </ArmorGlassPanel>
    );
  }
  // Holds the checks that failed, not the ones that passed. The pill follows from its length: none
  // gives "All passed", two give "2 to fix".
  const findings = consistencyFindings(values);
  const count = findings.length;
  const status =
    count === 0 ? (
      <ArmorStatusPill tone="ok" text={texts.pick("全部通过", "全部通過", "All passed")} />
    ) : (
      <ArmorStatusPill tone="warning" text={texts.pick(`${count} 项要处理`, `${count} 項要處理`, `${count} to fix`)} />
    );
  // Every check gets a row, passed or not, in the order of consistencyChecks, so rows keep their
  // places when a result changes.
  return (
    <ArmorGlassPanel title={title} trailing={status} className={styles.list}>
      <ul>
        {consistencyChecks.map((check) => {
          // This works by strict equality, so consistencyFindings has to return the very entries
          // of consistencyChecks. With lookalike objects each row would pass while the pill still
          // counted failures. The check is also the key of its row and must be unique.
          const fails = findings.includes(check);
          return (
            <li key={check} className={styles.check}>
              <span className={fails ? styles.failed : styles.passed} aria-hidden="true">
                {fails ? "!" : <NIcon glyph={glyphs.check} size={12} />}
              </span>
              <div>
                {consistencyCheckLabel(texts, check)}
                {fails && (
                  <p>
                    {texts.pick(
                      "这一项和其它项对不上，网站可能据此看出异常。重铸可以得到一套自洽的值。",
                      "這一項和其它項對不上，網站可能據此看出異常。重鑄可以得到一套自洽的值。",
                      "This item doesn't match the others, which sites may notice. Reforging gives a consistent set.",
                    )}
                  </p>
                )}
              </div>
            </li>
          );
        })}
      </ul>
    </ArmorGlassPanel>
  );
}

function IdentityChangeLogCard({ armor, identity }: DetailProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  const changes = armor.changesFor(identity.id);
  // Read once for the whole list, so that rows drawn around midnight are all measured against the
  // same day.
  const now = systemClock.now();
  return (
    <ArmorGlassPanel title={texts.pick("变化记录", "變化記錄", "Change log")} className={styles.list}>
      {changes.length === 0 && <p className={styles.quiet}>{texts.pick("无", "無", "None")}</p>}
      <ul>
        {changes.map((change, i) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a row holds no state.
          <li key={i} className={styles.change}>
            <span>{changeTimeText(texts, change.at, now)}</span>
            <p>{changeText(texts, change)}</p>
          </li>
        ))}
      </ul>
    </ArmorGlassPanel>
  );
}

function IdentityDetailsCard({ armor, identity }: DetailProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { level } = armor.settings;
  const labels = armorLabelsOf(texts, armor.kernelConnected);
  // Modes belong to this identity at the current level, even if another identity is in use. They
  // choose both the text and the badge of each row.
  const modes = armor.resolver().modesFor(identity, level);
  return (
    <ArmorGlassPanel
      title={texts.pick("明细", "明細", "Details")}
      subtitle={texts.pick("网站读到的每一项", "網站讀到的每一項", "What a site reads, item by item")}
      className={styles.list}
    >
      <ul>
        {fpItems.map((item) => {
          // While the armor is off, the card tells what sites will read once it is on.
          const isReal = modes[item] === "pass" && level !== "off";
          // The badge keeps the mode of the current level. With the armor off, a row can therefore
          // show the value sites would read next to a badge that says the read passes.
          // identityItemValue may still answer with the real value, as it does for fonts.
          return (
            <li key={item} className={styles.detail}>
              <div>
                <h3>{labels.items[item]}</h3>
                <p>{isReal ? realValueText(texts) : identityItemValue(texts, identity, item, armor)}</p>
              </div>
              <FpModeBadge mode={modes[item]} label={labels.modes[modes[item]]} />
            </li>
          );
        })}
      </ul>
    </ArmorGlassPanel>
  );
}
