/*
 * Lists a member's past exchanges, newly fetched pages joining at the end. `Claims` decides by the
 * loaded welfare data whether to show the list or a card for signing in. The list's controller
 * gets its pages over the bridge, and a marker below the rows asks for the next one when it comes
 * into sight. The same marker holds the footer for loading and for failures.
 */
import { useEffect, useRef } from "react";
import { formatDateTime } from "../../base/format-time.ts";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { parseIsoDate } from "../../formats/dates.ts";
import { cursorPagedController } from "../../kit/content/lists/cursor-paged-controller.ts";
import { NListFooter } from "../../kit/content/lists/list-footer.tsx";
import { NInfoRow } from "../../kit/content/rows/info-row.tsx";
import { NListGroup } from "../../kit/content/rows/list-group.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useOwned } from "../../toolkit/use-value.ts";
import { pointsText, rewardLook } from "../rewards.ts";
import type { ActivityParts } from "./activity-parts.ts";
import type { BridgeClient } from "./bridge-client.ts";
import styles from "./claims.module.css";
import { failureText } from "./failure-text.ts";
import { HeldGroup, NoteCard } from "./held-card.tsx";
import { onSeenAgain } from "./seen-again.tsx";

/** What points were exchanged for. */
export function Claims({ center }: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  // Needs the welfare data to be loaded before this is mounted; with a null value, reading
  // `loggedIn` would throw.
  const { loggedIn } = useNotifier(center.welfare).value!;
  if (loggedIn) return <ClaimsList client={center.client} />;
  return (
    <NoteCard
      text={texts.pick("登录后能看到兑换记录。", "登入後能看到兌換記錄。", "Sign in to see what you have exchanged.")}
      button={{ label: texts.pick("登录", "登入", "Sign in"), onPressed: () => center.signIn() }}
    />
  );
}

/**
 * Mounted only while the welfare data says that someone is signed in, so no claims are asked for
 * otherwise.
 */
function ClaimsList({ client }: { client: BridgeClient }) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const list = useNotifier(useOwned(() => cursorPagedController((cursor) => client.call("getWelfareClaims", cursor))));
  const { items, hasLoaded, hasMore, isLoading, error } = list;
  // What `onSeenAgain` returns serves as the effect's cleanup.
  useEffect(() => onSeenAgain(() => void list.refresh()), [list]);

  // The element is rendered in every state, also for an empty or failed list, so the effect below
  // finds it set.
  const end = useRef<HTMLDivElement>(null);
  // Anew with each page: its end may be in sight as well.
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    // An observer reports once when it starts, and then only when visibility changes. If a short
    // page leaves the marker in sight, an old observer would stay silent and loading would stop;
    // the new one reports again and fetches the next page.
    const observer = new IntersectionObserver(([entry]) => entry!.isIntersecting && void list.loadMore());
    observer.observe(end.current!);
    // Without this, each page would add one more observer asking for the same thing.
    return () => observer.disconnect();
  }, [list, items]);

  // The note for an empty list waits for `hasLoaded`, so it doesn't appear during the first
  // request. An error takes the place of the busy footer, while rows that are already there stay.
  return (
    <>
      {items.length > 0 && (
        <HeldGroup>
          <NListGroup>
            {items.map(({ id, reward, cost, at }) => {
              const { icon, hue } = rewardLook(reward);
              return (
                <NInfoRow
                  key={id}
                  icon={icon}
                  hue={hue}
                  title={reward.label}
                  subtitle={formatDateTime(context, at === null ? null : parseIsoDate(at))}
                  trailing={<span className={styles.price}>{pointsText(texts, cost)}</span>}
                />
              );
            })}
          </NListGroup>
        </HeldGroup>
      )}
      {hasLoaded && items.length === 0 && (
        <NoteCard text={texts.pick("还没有兑换过", "還沒有兌換過", "Nothing exchanged yet")} />
      )}
      <div ref={end}>
        {error !== null ? (
          <NListFooter
            message={failureText(texts, error)}
            retryLabel={texts.pick("重试", "重試", "Retry")}
            onRetry={() => list.retry()}
          />
        ) : (
          isLoading && hasMore && <NListFooter busy />
        )}
      </div>
    </>
  );
}
