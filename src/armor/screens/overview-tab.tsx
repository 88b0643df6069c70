/*
 * Draws the overview: a hero card above four cards for the protection choices, today's numbers,
 * the latest reads and the allowed sites. The one controller is handed down to all of them; each
 * of the four first calls useArmor or useArmorSettings, ignores what it returns, and then reads
 * the controller directly in the same render. Choices go back through the controller, or through
 * switchIdentity when the identity changes. While the armor is read-only, the controls that change
 * something get no handler, but the log can still be opened.
 */
import { useEffect, useRef } from "react";
import { appLocale, pagesLocalizationsOf } from "../../base/localizations.ts";
import { NDesktopButton } from "../../kit/content/controls/desktop-button.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import type { ArmorController } from "../armor-controller.ts";
import { type ArmorIdentity, autoIdentity } from "../armor-identity.ts";
import {
  armorLabelsOf,
  armorLevels,
  type FpIdentityKind,
  type FpMode,
  fpIdentityKinds,
  fpItems,
  fpModes,
  levelLabel,
} from "../armor-vocabulary.ts";
import { ArmorGlassPanel } from "./armor-glass-panel.tsx";
import { noReadsYetText, restoreProtectionText, todayText, unprotectedText } from "./armor-texts.ts";
import { ArmorHeroCard } from "./hero-card.tsx";
import { placeOf, twoDigits } from "./identity-texts.ts";
import { ArmorStatusPill, FpModeBadge, FpModeDot, IdentityGradient, NIdentityAvatar, SiteName } from "./marks.tsx";
import styles from "./overview-tab.module.css";
import { identityNoteOf, levelNoteOf, timeZoneNoteOf } from "./overview-texts.ts";
import { ArmorSegmentedChoice } from "./segmented-choice.tsx";
import { switchIdentity } from "./switch-identity.tsx";
import { useArmor, useArmorSettings } from "./use-armor.ts";

interface CardProps {
  readonly armor: ArmorController;
}

/** How the armor stands, what it does today, and the choices of every day. */
export function ArmorOverviewTab({ armor, onOpenLog }: { armor: ArmorController; onOpenLog: () => void }) {
  return (
    <div className={styles.layout}>
      <ArmorHeroCard armor={armor} />
      <div className={styles.cards}>
        <ArmorProtectionCard armor={armor} />
        <ArmorTodayCard armor={armor} />
        <ArmorFeedCard armor={armor} onOpenLog={onOpenLog} />
        <AllowedSitesCard armor={armor} />
      </div>
    </div>
  );
}

/**
 * Holds the two main choices, level and identity, with notes that explain their effect together.
 * The level can't be chosen while the real device is in use, though its present value stays
 * visible.
 */
function ArmorProtectionCard({ armor }: CardProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  useArmorSettings(armor);
  const { settings, activeIdentity, isUnprotected, kernelConnected, isArmorReadOnly } = armor;
  const { level } = settings;
  const { kind } = activeIdentity;
  const chooseIdentityKind = useIdentityKindChoice(armor);
  const resolver = armor.resolver();
  // The count is taken for the automatic identity, whichever one is in use. The kind in use is
  // passed separately, so the note can still take it into account.
  const note = levelNoteOf(texts, kind, level, resolver.handledCountFor(autoIdentity, level));
  // The note on the time zone appears only if the zone is unified for this identity at this level.
  // Otherwise the value is false and the paragraph isn't rendered.
  const hasOwnTime = resolver.modeFor("tz", activeIdentity, level) === "unify";
  const timeZoneNote = hasOwnTime && timeZoneNoteOf(texts, placeOf(activeIdentity, armor.person).timeZone);
  // The chips belong to the "Fixed" choice, so with another kind in use the list is empty and the
  // whole row goes, even if fixed identities exist.
  const fixedIdentities = kind === "fixed" ? settings.identities.filter((identity) => identity.kind === "fixed") : [];
  const levelCaption = texts.pick("防护等级", "防護等級", "Protection level");
  const identityCaption = texts.pick("当前身份", "當前身份", "Current identity");
  // The order decides: an unprotected state wins over a connected kernel, so the pill never says
  // "On" while real values get out. Without a kernel the settings are shown as not active yet.
  const status = () => {
    if (isUnprotected) return <ArmorStatusPill tone="warning" text={unprotectedText(texts)} />;
    if (kernelConnected) return <ArmorStatusPill tone="ok" text={texts.pick("已开启", "已開啟", "On")} />;
    return <ArmorStatusPill tone="muted" text={texts.pick("待生效", "待生效", "Not active yet")} />;
  };
  // Both controls report an index. The level labels are made from armorLevels, so the index leads
  // back to the right level. The identity labels are written out by hand and must stay in the
  // order of fpIdentityKinds; otherwise a press on one label would choose another kind.
  return (
    <ArmorGlassPanel title={texts.pick("防护", "防護", "Protection")} trailing={status()}>
      <p className={styles.caption}>{levelCaption}</p>
      <ArmorSegmentedChoice
        kind="choice"
        name={levelCaption}
        labels={armorLevels.map((name) => levelLabel(texts, name))}
        selected={armorLevels.indexOf(level)}
        onSelect={isArmorReadOnly ? null : (index) => armor.setLevel(armorLevels[index]!)}
        expand
        disabled={kind === "real"}
      />
      <p className={styles.note}>
        {note.lead && <strong>{note.lead}</strong>}
        {note.text}
      </p>
      {timeZoneNote && <p className={styles.note}>{timeZoneNote}</p>}
      <p className={styles.caption}>{identityCaption}</p>
      <ArmorSegmentedChoice
        kind="choice"
        name={identityCaption}
        labels={[
          texts.pick("自动", "自動", "Auto"),
          texts.pick("固定身份", "固定身份", "Fixed"),
          texts.pick("真实设备", "真實裝置", "Real device"),
        ]}
        selected={fpIdentityKinds.indexOf(kind)}
        onSelect={isArmorReadOnly ? null : (index) => chooseIdentityKind(fpIdentityKinds[index]!)}
        expand
        warning={fpIdentityKinds.indexOf("real")}
      />
      {fixedIdentities.length > 0 && (
        <div className={styles.chips}>
          {fixedIdentities.map((identity) => (
            <FixedIdentityChip
              key={identity.id}
              identity={identity}
              selected={identity.id === activeIdentity.id}
              onTap={isArmorReadOnly ? undefined : () => switchIdentity(context, armor, identity)}
            />
          ))}
        </div>
      )}
      <p className={styles.note}>{identityNoteOf(texts, kind, level)}</p>
    </ArmorGlassPanel>
  );
}

/**
 * Without onTap the chip is marked with aria-disabled rather than disabled, so it keeps its place
 * in the keyboard order and can still be read out, while a press does nothing.
 */
function FixedIdentityChip(props: { identity: ArmorIdentity; selected: boolean; onTap: (() => void) | undefined }) {
  const { identity, selected, onTap } = props;
  return (
    <button
      type="button"
      className={styles.chip}
      aria-pressed={selected}
      aria-disabled={onTap ? undefined : true}
      onClick={onTap}
    >
      <span className={styles.swatch}>
        <IdentityGradient spec={identity} />
      </span>
      <span className={styles.cut}>{identity.name}</span>
    </button>
  );
}

/** Chooses a kind of identity. "Fixed" goes back to the one that was last in use here, or makes the first one. */
function useIdentityKindChoice(armor: ArmorController): (kind: FpIdentityKind) => Promise<void> {
  const context = useUiContext();
  const { activeIdentity } = armor;
  // A ref, since remembering an id needs no new render. It lasts only as long as the card is
  // mounted; after that "Fixed" starts from the first fixed identity again.
  const lastFixed = useRef<string | null>(null);
  useEffect(() => {
    // Only fixed identities are noted, so the id outlives a spell with another kind. With B in
    // use, going to "Auto" and then pressing "Fixed" leads back to B, not to the first in the
    // list.
    if (activeIdentity.kind === "fixed") lastFixed.current = activeIdentity.id;
  }, [activeIdentity]);

  return (kind) => {
    // The list is read at the press, not at the render, so an identity deleted in between is no
    // longer found.
    const identities = armor.identities.filter((identity) => identity.kind === kind);
    // If the remembered one is gone, the first of the kind takes its place. For "auto" and "real"
    // the remembered id matches none of the candidates, so they get their first entry too.
    const chosen = identities.find(({ id }) => id === lastFixed.current) ?? identities[0];
    // Null stands for "there is none of this kind yet". With an empty list of fixed identities,
    // this is the path on which the first one gets made.
    return switchIdentity(context, armor, chosen ?? null);
  };
}

/**
 * Mixes two sources: the numbers on top come from the statistics, while the bar and legend show
 * how the current identity and level handle each item, whether or not a site has read it today.
 */
function ArmorTodayCard({ armor }: CardProps) {
  const context = useUiContext();
  useArmor(armor);
  const texts = pagesLocalizationsOf(context);
  const locale = context.read(appLocale);
  const { settings, activeIdentity, stats, kernelConnected } = armor;
  const modes = armor.resolver().modesFor(activeIdentity, settings.level);
  const labels = armorLabelsOf(texts, kernelConnected);
  // Every mode gets an entry, even if its count is 0, which is what makes the cast to a full
  // record hold. If 7 items are unified, counts.unify is 7.
  const counts = Object.fromEntries(
    fpModes.map((mode) => [mode, fpItems.filter((item) => modes[item] === mode).length]),
  ) as Record<FpMode, number>;
  // Counted against the allow list as it is now, so the caption can change when a site is allowed
  // or taken off the list, without a new read.
  const allowed = stats.countAllowed(settings.allow);
  // The 12 is part of the text and doesn't follow fpItems, from which the bar gets its segments.
  // Whoever changes that list has to change these texts as well.
  const barLabel = texts.pick("12 项的处理方式", "12 項的處理方式", "How each of the 12 items is handled");
  return (
    <ArmorGlassPanel
      title={todayText(texts)}
      subtitle={texts.pick("只存本机", "只存本機", "Stored on this device only")}
    >
      <div className={styles.numbers}>
        <ArmorStatCell
          value={stats.processed.toLocaleString(locale)}
          label={texts.pick("处理次数", "處理次數", "Handled")}
          caption={texts.pick(
            "加噪或统一后返回给网站",
            "加噪或統一後返回給網站",
            "Noised or unified before reaching the site",
          )}
        />
        <ArmorStatCell
          value={stats.siteCount.toLocaleString(locale)}
          label={texts.pick("读取过指纹的网站", "讀取過指紋的網站", "Sites that read fingerprints")}
          caption={texts.pick(`其中 ${allowed} 个已放行`, `其中 ${allowed} 個已放行`, `${allowed} of them allowed`)}
        />
      </div>
      <div className={styles.bar} role="img" aria-label={barLabel}>
        {fpItems.map((item) => (
          <span key={item} data-mode={modes[item]} />
        ))}
      </div>
      <div className={styles.legend}>
        {fpModes.map((mode) => (
          <span key={mode}>
            <FpModeDot mode={mode} size={8} /> {labels.modes[mode]} <strong>{counts[mode]}</strong>{" "}
            {texts.pick("项", "項", counts[mode] === 1 ? "item" : "items")}
          </span>
        ))}
      </div>
    </ArmorGlassPanel>
  );
}

/**
 * Expects a value that is already formatted for the locale; it does no formatting itself.
 */
function ArmorStatCell({ value, label, caption }: { value: string; label: string; caption: string }) {
  return (
    <div className={styles.cell}>
      <strong>{value}</strong>
      <p>{label}</p>
      <p className={styles.quiet}>{caption}</p>
    </div>
  );
}

/**
 * The most reads the card shows. The rest is left to the log behind "All records".
 */
const FEED_ROWS = 6;

function ArmorFeedCard({ armor, onOpenLog }: CardProps & { onOpenLog: () => void }) {
  const texts = pagesLocalizationsOf(useUiContext());
  useArmor(armor);
  const labels = armorLabelsOf(texts, armor.kernelConnected);
  // Takes the front of the feed in its own order. A shorter feed gives fewer rows, and an empty
  // one gives the text for no reads. The slice is a copy, so the feed itself stays as it is.
  const entries = armor.stats.feed.slice(0, FEED_ROWS);
  const resolver = armor.resolver();
  return (
    <ArmorGlassPanel
      title={texts.pick("实时记录", "實時記錄", "Live feed")}
      trailing={
        <NDesktopButton
          kind="text"
          compact
          label={texts.pick("全部记录", "全部記錄", "All records")}
          onPressed={onOpenLog}
        />
      }
      className={styles.list}
    >
      {entries.length === 0 && <p className={styles.empty}>{noReadsYetText(texts)}</p>}
      <ul>
        {entries.map(({ host, item, mode, at }, i) => {
          const read = `${texts.pick("读取", "讀取", "Read")} ${labels.items[item]}`;
          // Both halves are needed. The mode was recorded with the read, but the allow list is
          // asked now: a read that was noised before the site was allowed must not be marked as
          // allowed, and a read can pass for other reasons than the list.
          const isAllowed = mode === "pass" && resolver.isHostAllowed(host);
          const allowed = texts.pick(" · 本站已放行", " · 本站已放行", " · site allowed");
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a row is a place in the list, through which the reads pass.
            <li key={i} className={styles.row}>
              <div>
                <SiteName host={host} />
                <p className={styles.cut}>
                  {timeText(at)} · {read}
                  {isAllowed && allowed}
                </p>
              </div>
              <FpModeBadge mode={mode} label={labels.results[mode]} />
            </li>
          );
        })}
      </ul>
    </ArmorGlassPanel>
  );
}

function timeText(at: number): string {
  const date = new Date(at);
  // Gives local time such as "09:05:03". Map also hands over the index, which twoDigits ignores as
  // it takes one parameter; if it ever gets a second one, this call needs a wrapper.
  return [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits).join(":");
}

function AllowedSitesCard({ armor }: CardProps) {
  const texts = pagesLocalizationsOf(useUiContext());
  useArmorSettings(armor);
  const { isArmorReadOnly } = armor;
  // Each host is the key of its row, so the list must hold no host twice.
  const hosts = armor.allowedHosts();
  // The host serves as the id of its avatar, and the kind "fixed" picks the colour by a hash of
  // that id, so a site keeps its colour wherever it stands in the list. Restoring protection takes
  // effect at the press, without a question, unlike the deletion of an identity.
  return (
    <ArmorGlassPanel
      title={texts.pick("按网站放行", "按網站放行", "Allowed sites")}
      subtitle={texts.pick(`${hosts.length} 个`, `${hosts.length} 個`, `${hosts.length}`)}
      className={styles.list}
    >
      {hosts.length === 0 && (
        <p className={styles.empty}>{texts.pick("没有放行的网站", "沒有放行的網站", "No allowed sites")}</p>
      )}
      <ul>
        {hosts.map((host) => (
          <li key={host} className={styles.row}>
            <NIdentityAvatar spec={{ id: host, name: host, kind: "fixed" }} size={18} />
            <SiteName host={host} />
            <NDesktopButton
              kind="text"
              compact
              label={restoreProtectionText(texts)}
              onPressed={isArmorReadOnly ? null : () => armor.disallowHost(host)}
            />
          </li>
        ))}
      </ul>
      <p className={styles.footnote}>
        {texts.pick(
          "网站出问题时，点一下地址栏的盾牌，再打开「本站放行」。只对那个网站生效。",
          "網站出問題時，點一下網址列的盾牌，再開啟「本站放行」。只對那個網站生效。",
          "When a site breaks, tap the shield in the address bar, then “Allow this site”. It only affects that site.",
        )}
      </p>
    </ArmorGlassPanel>
  );
}
