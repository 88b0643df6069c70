/*
 * Lists the identities in two groups, with the details of one of them next to or below the list.
 * The tab keeps only the id of the one looked at; the identities themselves are read from the
 * controller on each render. Tapping a row changes what is shown, not which identity is in use.
 * Creating one asks for a name, hands it to the controller and selects the result.
 */
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { glyphs } from "../../kit/glyphs.ts";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { promptForText } from "../../kit/overlays/prompts.tsx";
import { showToast } from "../../kit/overlays/toasts.tsx";
import { runAction } from "../../kit/press.tsx";
import { reducedMotion } from "../../theme/motion.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { type ArmorAvatarSpec, avatarSpecOf } from "./armor-avatar-spec.ts";
import { ArmorGlassPanel } from "./armor-glass-panel.tsx";
import { readOnlyText } from "./armor-texts.ts";
import styles from "./identities-tab.module.css";
import { IdentityDetail } from "./identity-detail.tsx";
import { ArmorStatusPill, IdentityTag, NIdentityAvatar } from "./marks.tsx";
import { useArmor } from "./use-armor.ts";

/** All identities, and everything about one of them. */
export function ArmorIdentitiesTab({ armor }: { armor: ArmorController }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  useArmor(armor);
  // Null until a row is tapped or an identity is created. Deleting the shown identity sets it back
  // to null.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const list = useRef<HTMLDivElement>(null);
  const detail = useRef<HTMLDivElement>(null);
  const { activeIdentity, identities, isArmorReadOnly } = armor;
  // Covers both null and an id that is no longer in the list: the active identity is shown
  // instead. While nothing is chosen, the details therefore follow a change of the active
  // identity.
  const shown = identities.find(({ id }) => id === selectedId) ?? activeIdentity;

  const select = (id: string) => {
    // Renders the new details at once. With React's usual batching the measurements below would
    // still see the former ones.
    flushSync(() => setSelectedId(id));
    if (!list.current || !detail.current) return;
    // On a phone the details stand below the list, and would change out of sight.
    const isBelow = detail.current.getBoundingClientRect().top >= list.current.getBoundingClientRect().bottom;
    // If the list ends at 600 and the details begin at 620, they are below and get scrolled to.
    // Side by side they begin near the top, say at 100, which is above the list's end, and nothing
    // moves. With reduced motion the page jumps instead of gliding.
    if (isBelow) detail.current.scrollIntoView({ behavior: reducedMotion() ? "auto" : "smooth" });
  };

  // Also given to the details as onRefused. It speaks only if the armor is read-only, so a refusal
  // for another reason brings no toast, and neither does one that arrives after the tab is gone.
  const tellRefusal = () => {
    if (context.mounted && armor.isArmorReadOnly) showToast(context, readOnlyText(texts), { tone: "warning" });
  };

  async function create() {
    // One more than the number of fixed identities: with two of them the prompt suggests "Identity
    // 3". It is only the initial text, and names are not compared here.
    const number = identities.filter(({ kind }) => kind === "fixed").length + 1;
    const name = await promptForText(
      context,
      texts.pick(
        "给这套身份起个名字，比如「工作」「账号 A」",
        "給這套身份起個名字，比如「工作」「賬號 A」",
        "Give this identity a name, such as “Work” or “Account A”",
      ),
      texts.pick("新建固定身份", "新建固定身份", "New fixed identity"),
      { initialText: texts.pick(`身份 ${number}`, `身份 ${number}`, `Identity ${number}`), suggested: true },
    );
    // Ends here if the prompt gave no name, if the name is only blanks, or if the tab went away
    // meanwhile. The trim serves the test alone; the name is passed on as typed.
    if (!context.mounted || !name?.trim()) return;
    // Null stands for a refusal, otherwise this is the new id. select renders synchronously and
    // reads the identities again, so the controller must have added the new one by the time this
    // returns.
    const id = armor.createFixedIdentity(name);
    if (id === null) tellRefusal();
    else select(id);
  }

  // The mark compares objects, not ids. As long as nothing is chosen, it appears only if
  // activeIdentity is the very object that stands in identities.
  const row = (identity: (typeof identities)[number]) => (
    <IdentityRow
      key={identity.id}
      spec={avatarSpecOf(texts, identity, activeIdentity.id)}
      selected={identity === shown}
      inUseText={texts.pick("使用中", "使用中", "In use")}
      onTap={() => select(identity.id)}
    />
  );
  return (
    <>
      <IdentityIntroCard />
      <div className={styles.layout}>
        <div ref={list}>
          <ArmorGlassPanel className={styles.list}>
            <h3>{texts.pick("默认", "預設", "Default")}</h3>
            {identities.filter(({ kind }) => kind !== "fixed").map(row)}
            <h3>{texts.pick("固定身份", "固定身份", "Fixed identities")}</h3>
            {identities.filter(({ kind }) => kind === "fixed").map(row)}
            {!isArmorReadOnly && (
              <button type="button" className={`${styles.row} ${styles.add}`} onClick={() => runAction(create)}>
                <Ink />
                <NIcon glyph={glyphs.plus} size={20} />
                {texts.pick("新建固定身份", "新建固定身份", "New fixed identity")}
              </button>
            )}
          </ArmorGlassPanel>
        </div>
        <div ref={detail} className={styles.detail}>
          <IdentityDetail
            armor={armor}
            identity={shown}
            onRefused={tellRefusal}
            onDeleted={() => setSelectedId(null)}
          />
        </div>
      </div>
    </>
  );
}

/**
 * Takes no props, as it says the same whichever identity is chosen.
 */
function IdentityIntroCard() {
  const texts = pagesLocalizationsOf(useUiContext());
  return (
    <ArmorGlassPanel className={styles.intro}>
      <span className={styles.tile}>
        <NIcon glyph={glyphs.user} size={17} />
      </span>
      <div>
        <h2>
          {texts.pick(
            "身份用来保护隐私、把不同账号的登录状态隔开",
            "身份用來保護隱私、把不同賬號的登入狀態隔開",
            "Identities protect privacy and keep different accounts' sign-ins apart",
          )}
        </h2>
        <p>
          {texts.pick(
            "每套身份有自己的 Cookie、存储和一整套自洽的设备特征。请遵守网站条款，不要用来冒充他人、批量注册或规避网站的安全措施。",
            "每套身份有自己的 Cookie、儲存和一整套自洽的裝置特徵。請遵守網站條款，不要用來冒充他人、批次註冊或規避網站的安全措施。",
            "Each identity has its own cookies, storage and a self-consistent set of device traits. Follow site terms; don't use it to impersonate others, mass-register or evade a site's security measures.",
          )}
        </p>
      </div>
    </ArmorGlassPanel>
  );
}

/**
 * Two marks that do not depend on each other: aria-current is for the row whose details are shown,
 * the tag is for spec.inUse, and a row can have both or neither. Passing undefined instead of
 * false leaves the attribute out of the page altogether.
 */
function IdentityRow(props: { spec: ArmorAvatarSpec; selected: boolean; inUseText: string; onTap: () => void }) {
  const { spec, selected, inUseText, onTap } = props;
  return (
    <button type="button" className={styles.row} aria-current={selected || undefined} onClick={onTap}>
      <Ink />
      <NIdentityAvatar spec={spec} size={36} />
      <span className={styles.words}>
        <span className={styles.name}>
          <strong>{spec.name}</strong>
          {spec.inUse && <IdentityTag text={inUseText} highlighted={spec.kind === "real"} />}
          {spec.flagged && <ArmorStatusPill tone="warning" text="1" />}
        </span>
        <span className={styles.subtitle}>{spec.subtitle}</span>
      </span>
    </button>
  );
}
