/*
 * Shows the member's messages as a paged list with two modes, reading and choosing. `MemberInbox`
 * holds the list and the selection and does the work; the page draws what it finds there and
 * passes taps back. Whether `selected` is null decides the mode, and with it the title, the
 * toolbar, the bar at the bottom and what a tap on a row does. Marking all as read and deleting go
 * through `change`, which turns a refusal by the server into a toast.
 */
import { memo, useState } from "react";
import pages from "../account/account-pages.module.css";
import { accountText } from "../account/account-texts.ts";
import { useOtherLanguage } from "../account/use-load.tsx";
import { ApiException } from "../backend/api-exception.ts";
import { counted } from "../base/counted.ts";
import { formatDateTime } from "../base/format-time.ts";
import { type NimbrelPagesLocalizations, pagesLocalizationsOf } from "../base/localizations.ts";
import { NToolbarButton } from "../kit/content/controls/toolbar-button.tsx";
import { NPagedListView } from "../kit/content/lists/paged-list-view.tsx";
import { NListTile } from "../kit/content/rows/list-tile.tsx";
import { glyphs } from "../kit/glyphs.ts";
import { NIcon } from "../kit/icon.tsx";
import { showConfirmDialog } from "../kit/overlays/dialogs.tsx";
import { showAdaptiveSheet } from "../kit/overlays/sheets.tsx";
import { showToast } from "../kit/overlays/toasts.tsx";
import { NPageScaffold } from "../kit/shells/page-scaffold.tsx";
import { NSelectionBar } from "../kit/shells/selection-bar.tsx";
import { logFailure } from "../toolkit/error-reporter.ts";
import { PopScope } from "../toolkit/navigator.tsx";
import { useUiContext } from "../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import type { MemberApi } from "./member-api.ts";
import { MemberInbox } from "./member-inbox.ts";
import lists from "./member-lists.module.css";
import type { MemberMessage } from "./member-records.ts";
import styles from "./messages-page.module.css";
import { loadErrorText, rewardErrorText } from "./reward-error-texts.ts";

export function messagesTitle(texts: NimbrelPagesLocalizations): string {
  // `pick` takes the texts in a fixed order here: simplified Chinese, traditional Chinese,
  // English.
  return texts.pick("消息", "訊息", "Messages");
}

/** The member's messages: read, marked as read and deleted here. */
export function MessagesPage({ api }: { api: MemberApi }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const inbox = useNotifier(useOwned(() => new MemberInbox(api)));
  // Titles and bodies arrive as finished text, so another language needs a new load and not just a
  // redraw.
  useOtherLanguage(() => inbox.messages.refresh());
  const [isDeleting, setDeleting] = useState(false);
  // Null means that nobody is choosing. An empty set means choosing with nothing chosen yet, and
  // since it is truthy, the title then says "0 selected".
  const { selected } = inbox;
  const count = selected?.size ?? 0;
  const title = selected
    ? texts.pick(`已选 ${count} 条`, `已選 ${count} 條`, `${count} selected`)
    : messagesTitle(texts);
  const deleteLabel = texts.pick("删除", "刪除", "Delete");

  /** Does the work, and shows why the server has refused it. */
  async function change(work: () => Promise<void>) {
    try {
      // The `await` matters: without it a rejected promise would get past the `catch`.
      await work();
    } catch (error) {
      // Anything but an answer from the backend goes on to the caller instead of being shown as a
      // refusal.
      if (!(error instanceof ApiException)) throw error;
      // The page may have been closed while the work was running, and then there is nowhere to
      // show the toast.
      if (context.mounted) showToast(context, rewardErrorText(texts, error), { tone: "error" });
    }
  }

  async function deleteSelected() {
    const question = texts.pick(
      `删除选中的 ${count} 条消息?`,
      `刪除選中的 ${count} 條訊息?`,
      `Delete ${counted(count, "selected message")}?`,
    );
    const isSure = await showConfirmDialog(context, question, { confirmLabel: deleteLabel });
    // The page can also go away while the dialog is open; nothing is deleted then, even after a
    // yes.
    if (!isSure || !context.mounted) return;
    setDeleting(true);
    // `finally` also runs when the work fails. Without it a failed deletion would leave the button
    // disabled, because `isDeleting` takes away its `onTap`.
    await change(() => inbox.deleteSelected()).finally(() => setDeleting(false));
  }

  // While somebody is choosing, going back is held up: `onPop` gets false and ends the choosing,
  // and the page stays. The next attempt leaves it. The list gets 112 of bottom padding in that
  // mode, to make room for the selection bar.
  return (
    <PopScope canPop={!selected} onPop={(popped) => !popped && inbox.endSelecting()}>
      <NPageScaffold
        title={title}
        onClose={selected && (() => inbox.endSelecting())}
        actions={
          !selected && (
            <>
              <NToolbarButton
                icon={glyphs.checkCheck}
                label={texts.pick("全部已读", "全部已讀", "Mark all read")}
                onPressed={() => change(() => inbox.markAllRead())}
              />
              <NToolbarButton
                icon={glyphs.listChecks}
                label={texts.pick("多选", "多選", "Select")}
                onPressed={() => inbox.startSelecting()}
              />
            </>
          )
        }
      >
        <div className={`${pages.page} ${lists.frame}`}>
          <NPagedListView
            controller={inbox.messages}
            itemBuilder={(message) => (
              <MessageRow message={message} inbox={inbox} isSelected={selected?.has(message.id) ?? null} />
            )}
            emptyIcon={glyphs.bell}
            emptyText={texts.pick("暂无消息", "暫無訊息", "No messages")}
            errorText={(error) => loadErrorText(texts, error)}
            retryLabel={accountText(texts, "tapToRetry")}
            padding={{ bottom: selected ? 112 : 0 }}
          />
          {selected && (
            <NSelectionBar
              title={title}
              actions={[
                {
                  icon: glyphs.trash2,
                  label: deleteLabel,
                  onTap: count > 0 && !isDeleting ? deleteSelected : null,
                  destructive: true,
                },
              ]}
            />
          )}
        </div>
      </NPageScaffold>
    </PopScope>
  );
}

/** Thousands of them may be there: only those that have changed are drawn again. */
const MessageRow = memo(function MessageRow(props: {
  /**
   * `memo` compares props by identity, so a changed message has to arrive as a new object; one
   * altered in place would keep its old look. For the same reason the row gets a boolean and not
   * the set of chosen ids: a toggle then redraws one row instead of all.
   */
  message: MemberMessage;
  inbox: MemberInbox;
  /** Null unless somebody is choosing. */
  isSelected: boolean | null;
}) {
  const { message, inbox, isSelected } = props;
  const context = useUiContext();
  async function read() {
    // Not awaited, so the sheet opens without waiting for the server. A failure is just logged,
    // since the person can read the message anyway.
    logFailure(inbox.markRead(message), "message not marked as read: ");
    await showAdaptiveSheet(context, () => <p className={styles.text}>{message.body}</p>, message.title);
  }
  // A tap opens the message, or toggles it while choosing. A long press starts choosing with this
  // message already chosen, and does nothing once choosing has begun.
  return (
    <NMessageRow
      title={message.title}
      body={message.body}
      time={formatDateTime(context, message.createdAt)}
      unread={!message.read}
      selecting={isSelected !== null}
      selected={isSelected === true}
      onTap={isSelected === null ? read : () => inbox.toggle(message.id)}
      onLongPress={isSelected === null ? () => inbox.startSelecting(message.id) : null}
    />
  );
});

/**
 * Draws a row from plain values and knows neither the message nor the inbox.
 */
function NMessageRow(props: {
  title: string;
  body: string;
  time: string;
  unread: boolean;
  selecting: boolean;
  selected: boolean;
  onTap: () => unknown;
  onLongPress: (() => unknown) | null;
}) {
  const { title, body, time, unread, selecting, selected, onTap, onLongPress } = props;
  // The leading span is there even for a read message, though empty: it holds the check mark while
  // choosing and otherwise the dot of an unread one. The checkbox role is added just while
  // choosing, because outside that mode a tap opens the message and checks nothing.
  return (
    <NListTile
      className={`${lists.row} ${styles.row}`}
      crossAlignment="start"
      leading={
        <span className={styles.sign} data-selected={selected}>
          {selecting ? (
            <NIcon glyph={selected ? glyphs.circleCheck : glyphs.circle} size={22} />
          ) : (
            unread && <span className={styles.dot} />
          )}
        </span>
      }
      leadingGap={8}
      title={title}
      titleMaxLines={1}
      titleStyle={unread ? { fontWeight: 600 } : { color: "var(--color-on-surface-variant)" }}
      subtitle={body}
      subtitleMaxLines={2}
      extras={<div className={styles.time}>{time}</div>}
      onTap={onTap}
      onLongPress={onLongPress}
      {...(selecting ? { role: "checkbox", "aria-checked": selected } : {})}
    />
  );
}
