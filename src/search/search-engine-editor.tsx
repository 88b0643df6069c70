/*
 * Shows the form that adds, edits or deletes a custom search engine. What is typed lives in three
 * notifiers, from which each render builds a draft and has the settings store validate it. Saving
 * hands the same draft to the store, whose answer decides whether the form closes or starts to
 * show the issues found. The helpers at the end turn those issues into text in the user's
 * language.
 */
import { useState } from "react";
import { appLocale, pagesLocalizationsOf } from "../base/localizations.ts";
import { BrandPack } from "../brand/brand-pack.ts";
import { nameForLocale, type SearchEngine } from "../brand/search-engine.ts";
import { NActionButton } from "../kit/content/controls/action-button.tsx";
import { NCheckRow } from "../kit/content/controls/check-row.tsx";
import { NTextField } from "../kit/content/controls/text-field.tsx";
import { NNoticeBanner } from "../kit/content/rows/notice-banner.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { runAction } from "../kit/press.tsx";
import { type EngineFieldIssue, MAX_ENGINE_NAME, type SearchEngineDraft } from "../settings/search-engine-config.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import { ValueNotifier } from "../toolkit/change-notifier.ts";
import type { UiContext } from "../toolkit/ui-context.ts";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useValue } from "../toolkit/use-value.ts";
import styles from "./search-engine-editor.module.css";

const SAMPLE = "https://www.example.com/search?q={q}";

/** The form of a custom search engine: a new one without `engine`. Errors show once saving was refused. */
export function SearchEngineEditor(props: {
  settings: SettingsStore;
  /**
   * Null adds a new engine. Otherwise this one is edited, and the form also offers to delete it.
   */
  engine: SearchEngine | null;
  /**
   * Called after a successful save or a deletion, but not if the form has gone away in the
   * meantime.
   */
  onClose: () => void;
}) {
  const { settings, engine, onClose } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // Created once, so the typed text survives renders. The engine is read only on the first render:
  // to show another engine, the form has to be mounted anew, or it keeps the old texts while
  // saving under the new id.
  const [fields] = useState(() => ({
    name: new ValueNotifier(engine?.name ?? ""),
    url: new ValueNotifier(engine?.url ?? ""),
    suggestUrl: new ValueNotifier(engine?.suggestUrl ?? ""),
  }));
  // useValue draws the form again on each change, which keeps the draft and its check current. The
  // keyword has no field here; it is passed through so that an edit hands back the one the engine
  // had.
  const draft: SearchEngineDraft = {
    name: useValue(fields.name),
    url: useValue(fields.url),
    suggestUrl: useValue(fields.suggestUrl),
    keyword: engine?.keyword ?? "",
  };
  // Taken once, when the form opens. If the engine was the default then, the check row stays
  // ticked and can't be changed, so this form can make an engine the default but not take that
  // away from it.
  const [isDefault] = useState(
    () => engine !== null && settings.searchConfig.defaultEngine(BrandPack.current)?.id === engine.id,
  );
  const [makeDefault, setMakeDefault] = useState(isDefault);
  // Never goes back to false while the form is open: after the first refusal, messages come and go
  // as the person types.
  const [showErrors, setShowErrors] = useState(false);
  // Runs on every render, even before errors are shown, because the warning about http under the
  // search URL comes from it and appears at once.
  const check = settings.validateEngineDraft(draft, engine?.id);
  // Blanks alone count as empty. This only switches the button on; the other rules are checked
  // when saving, and their messages explain a refusal.
  const canSave = draft.name.trim() !== "" && draft.url.trim() !== "";
  // The conflicting engine is needed only for a duplicate name. A duplicate URL has its own text,
  // since the "duplicate" message below speaks of names.
  const errorOf = (issue: EngineFieldIssue | null, conflict: SearchEngine | null = null) =>
    showErrors ? engineIssueText(context, issue, conflict) : null;

  const save = async () => {
    const result = engine
      ? await settings.editCustomEngine(engine.id, draft, makeDefault)
      : await settings.addCustomEngine(draft, makeDefault);
    // The form may have been closed while the store was working; then there is nothing left to
    // close or to mark.
    if (!context.mounted) return;
    if (result.ok) onClose();
    else setShowErrors(true);
  };
  // Takes the engine as an argument because the prop may be null; the button that calls this
  // exists only when there is one.
  const remove = async ({ id, name }: SearchEngine) => {
    const label = texts.pick("删除", "刪除", "Delete");
    const question = texts.pick(`删除「${name}」?`, `刪除「${name}」?`, `Delete "${name}"?`);
    // Anything but a confirmation leaves the engine and the form as they are.
    if (!(await showConfirmDialog(context, question, { confirmLabel: label }))) return;
    await settings.deleteCustomEngine(id);
    if (context.mounted) onClose();
  };
  return (
    <div className={styles.form}>
      <NTextField
        controller={fields.name}
        label={texts.pick("名称", "名稱", "Name")}
        error={errorOf(check.nameIssue, check.nameConflict)}
        inputAction="next"
      />
      <NTextField
        controller={fields.url}
        label={texts.pick("搜索网址", "搜尋網址", "Search URL")}
        note={
          check.insecureHttp
            ? texts.pick(
                "这个网址没有加密(http), 搜索词会以明文发送。",
                "這個網址沒有加密(http), 搜尋詞會以明文傳送。",
                "This address is not encrypted (http). Your search terms will be sent in plain text.",
              )
            : texts.pick(
                `搜索词用 {q} 代替, 例如 ${SAMPLE}`,
                `搜尋詞用 {q} 代替, 例如 ${SAMPLE}`,
                `Use {q} for the search terms, e.g. ${SAMPLE}`,
              )
        }
        error={
          check.urlIssue === "duplicate" && showErrors
            ? addressTakenText(context, check.urlConflict)
            : errorOf(check.urlIssue)
        }
        keyboard="url"
        inputAction="next"
      />
      <NTextField
        controller={fields.suggestUrl}
        label={texts.pick("联想词网址(选填)", "聯想詞網址(選填)", "Suggestions URL (optional)")}
        note={texts.pick(
          "输入时用来显示联想词, 留空就不显示这个引擎的联想词。",
          "輸入時用來顯示聯想詞, 留空就不顯示這個引擎的聯想詞。",
          "Used for suggestions as you type. Leave empty for no suggestions from this engine.",
        )}
        error={errorOf(check.suggestIssue)}
        keyboard="url"
        inputAction="done"
      />
      <NNoticeBanner
        message={texts.pick(
          "搜索词会发送到你填写的网站。",
          "搜尋詞會傳送到你填寫的網站。",
          "Your search terms will be sent to the site you enter.",
        )}
        icon={glyphs.info}
        tone="neutral"
      />
      <NCheckRow
        label={texts.pick("设为默认搜索引擎", "設為預設搜尋引擎", "Make this the default search engine")}
        value={makeDefault}
        onChanged={isDefault ? null : setMakeDefault}
      />
      <NActionButton label={texts.pick("保存", "儲存", "Save")} filled onPressed={canSave ? save : null} />
      {engine && (
        <NActionButton
          label={texts.pick("删除这个引擎", "刪除這個引擎", "Delete this engine")}
          textOnly
          danger
          size="compact"
          onPressed={() => runAction(() => remove(engine))}
        />
      )}
    </div>
  );
}

/**
 * The message under a field, or null when there is no issue. The conflict matters only for
 * "duplicate"; for the other issues it may be null.
 */
function engineIssueText(
  context: UiContext,
  issue: EngineFieldIssue | null,
  conflict: SearchEngine | null,
): string | null {
  const texts = pagesLocalizationsOf(context);
  const name = nameOf(context, conflict);
  switch (issue) {
    case "required":
      return texts.pick("这一项必填", "這一項必填", "This field is required");
    case "tooLong":
      return texts.pick(
        `名称最多 ${MAX_ENGINE_NAME} 个字`,
        `名稱最多 ${MAX_ENGINE_NAME} 個字`,
        `The name can be at most ${MAX_ENGINE_NAME} characters`,
      );
    case "notHttp":
      return texts.pick(
        "只支持以 http 或 https 开头的网址",
        "只支援以 http 或 https 開頭的網址",
        "Only addresses starting with http or https are supported",
      );
    case "missingQuery":
      return texts.pick(
        "网址里要有 {q}, 搜索词会放在那里",
        "網址裡要有 {q}, 搜尋詞會放在那裡",
        "The address must contain {q}; the search terms go there",
      );
    case "duplicate":
      return texts.pick(
        `已经有叫「${name}」的引擎了, 换个名称吧。`,
        `已經有叫「${name}」的引擎了, 換個名稱吧。`,
        `An engine named "${name}" already exists. Choose another name.`,
      );
    // Covers null, and also any issue without a case above, which would then show no message
    // although saving was refused.
    default:
      return null;
  }
}

function addressTakenText(context: UiContext, conflict: SearchEngine | null): string {
  const name = nameOf(context, conflict);
  return pagesLocalizationsOf(context).pick(
    `「${name}」已经在用这个网址`,
    `「${name}」已經在用這個網址`,
    `"${name}" already uses this address`,
  );
}

/**
 * Without a conflicting engine the name is empty, so callers needn't check for null first.
 */
function nameOf(context: UiContext, engine: SearchEngine | null): string {
  return engine ? nameForLocale(engine, context.read(appLocale).toString()) : "";
}
