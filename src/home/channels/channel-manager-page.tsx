/*
 * Shows a person's channels in a grid that can be reordered, and below it the channels that can
 * still be added. Both lists are computed anew on each render from the controller's channels, the
 * stored choice in HomeChannels and the age confirmation; the page keeps no draft of its own.
 * Moving, removing and adding all end in the same save function, which hands the complete new
 * order to HomeChannels.
 */
import type { ReactNode } from "react";
import { ensureAdultConfirmed } from "../../account/adult-confirmation.tsx";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { ChannelFeedController } from "../../feed/channel-feed-controller.ts";
import type { Feed } from "../../feed/feed.ts";
import type { FeedChannel } from "../../feed/feed-channel.ts";
import { filterConfiguredChannels, HomeChannels, leadChannelOf } from "../../feed/home-channels.ts";
import { NInfoRow } from "../../kit/content/rows/info-row.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { useGridOrder } from "../../kit/grid-order.tsx";
import { NIcon } from "../../kit/icon.tsx";
import { Ink } from "../../kit/ink.tsx";
import { type PressAction, runAction } from "../../kit/press.tsx";
import { NPageScaffold } from "../../kit/shells/page-scaffold.tsx";
import { pushPage } from "../../kit/shells/push-page.ts";
import { TrackedPage } from "../../reporting/tracked-page.tsx";
import { deviceFacts } from "../../toolkit/device-facts.ts";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useSelected, useValue } from "../../toolkit/use-value.ts";
import { channelIcon } from "./channel-icon.ts";
import styles from "./channel-manager-page.module.css";

/** A narrower screen has room for one column; the larger its texts are, the wider it must be. */
const TWO_COLUMNS = 300;

interface ChannelManagerProps {
  readonly controller: ChannelFeedController;
  /**
   * Needed here only for adultAllowed.
   */
  readonly feed: Feed;
  /** The ids of the channels that the home page's configuration names; empty for all of the feed. */
  readonly configured: readonly string[];
}

/** Lets a person choose and order their channels. Every change counts at once. */
export async function openChannelManager(context: UiContext, props: ChannelManagerProps): Promise<void> {
  await pushPage(context, {
    name: "feed/channels",
    build: () => (
      <TrackedPage pageName="feed/channels">
        <ChannelManagerPage {...props} />
      </TrackedPage>
    ),
  });
}

function ChannelManagerPage({ controller, feed, configured }: ChannelManagerProps) {
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const home = useNotifier(HomeChannels.shared);
  // Everything below works on this filtered list, so a channel outside a non-empty configuration
  // can be neither chosen nor offered.
  const channels = filterConfiguredChannels(useNotifier(controller).channels, configured);
  const adultAllowed = useValue(feed.adultAllowed);

  const lead = leadChannelOf(channels);
  const mine = home.visibleChannels(channels, adultAllowed);
  // Channels for adults stay out until the age is confirmed; the row at the bottom of the page
  // speaks for them.
  const offered = channels.filter(({ adult }) => adultAllowed || !adult);
  // Compares the objects, not their ids: it relies on visibleChannels handing back the very
  // objects it was given. Copies would be listed twice, here and among the person's own.
  const others = offered.filter((channel) => !mine.includes(channel));
  // Takes the whole list in its new order, not a single change. The offered channels go along with
  // the chosen ids, so an adult channel that is still locked isn't among those offered.
  const save = (chosen: readonly FeedChannel[]) =>
    home.setChannels(
      offered,
      chosen.map(({ id }) => id),
    );
  // A width of 360 with a text scale of 1 stays 360 and gives two columns; with a scale of 1.25 it
  // becomes 288, below 300, and gives one. Exactly 300 still gives two.
  const columns = useSelected(deviceFacts, ({ value }) => (value.width / value.textScale < TWO_COLUMNS ? 1 : 2));
  // Both lists share this, so their cells line up. The minimum of 0 lets a column become narrower
  // than a long channel name, which would otherwise push the grid wider.
  const grid = { className: styles.grid, style: { gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` } };
  // One cell is fixed while there is a lead channel. This relies on the lead standing first among
  // the person's channels.
  const cell = useGridOrder({
    count: mine.length,
    columns,
    fixed: lead ? 1 : 0,
    // The target index counts in the list without the moved channel. With a, b, c, d, a move from
    // 1 to 3 first leaves a, c, d and then gives a, c, d, b. toSpliced copies, so the list being
    // drawn stays untouched.
    onMoved: (from, to) => save(mine.toSpliced(from, 1).toSpliced(to, 0, mine[from]!)),
  });
  // The lead channel gets a plain card instead of a button, so nothing here can remove it. A
  // removed channel turns up under the second heading at the next render, and an added one goes to
  // the end of the person's own.
  return (
    <NPageScaffold title={texts.pick("管理频道", "管理頻道", "Manage channels")}>
      <div className={styles.page}>
        <Heading
          title={texts.pick("我的频道", "我的頻道", "My channels")}
          hint={texts.pick("按住拖动排序", "按住拖曳排序", "Hold and drag to reorder")}
        />
        <ul {...grid}>
          {mine.map((channel, i) => (
            <li key={channel.id} {...cell(i)}>
              {channel === lead ? (
                <div className={styles.card}>
                  <CardContent channel={channel} sign={glyphs.pin} />
                </div>
              ) : (
                <Card
                  channel={channel}
                  sign={glyphs.minus}
                  label={texts.pick(`移除 ${channel.title}`, `移除 ${channel.title}`, `Remove ${channel.title}`)}
                  onPress={() => save(mine.filter((other) => other !== channel))}
                />
              )}
            </li>
          ))}
        </ul>
        {others.length > 0 && (
          <>
            <Heading
              title={texts.pick("更多频道", "更多頻道", "More channels")}
              hint={texts.pick("点一下添加", "點一下新增", "Tap to add")}
            />
            <ul {...grid}>
              {others.map((channel) => (
                <li key={channel.id}>
                  <Card
                    channel={channel}
                    quiet
                    sign={glyphs.plus}
                    label={texts.pick(`添加 ${channel.title}`, `新增 ${channel.title}`, `Add ${channel.title}`)}
                    onPress={() => save([...mine, channel])}
                  />
                </li>
              ))}
            </ul>
          </>
        )}
        {!adultAllowed && channels.some(({ adult }) => adult) && (
          <div className={styles.adult}>
            <NInfoRow
              icon={glyphs.lock}
              title={texts.pick("18+ 频道", "18+ 頻道", "18+ channels")}
              subtitle={texts.pick(
                "确认年龄后可以添加",
                "確認年齡後可以新增",
                "You can add them once you have confirmed your age",
              )}
              chevron
              onTap={() => ensureAdultConfirmed(context)}
            />
          </div>
        )}
      </div>
    </NPageScaffold>
  );
}

function Heading({ title, hint }: { title: string; hint: string }) {
  return (
    <h2 className={styles.heading}>
      {title}
      <span className={styles.hint}>{hint}</span>
    </h2>
  );
}

/**
 * The label replaces the card's content for screen readers, because the name and a plus or minus
 * sign wouldn't tell them what a press does.
 */
function Card(props: { channel: FeedChannel; sign: Glyph; label: string; quiet?: boolean; onPress: PressAction }) {
  const { channel, sign, label, quiet, onPress } = props;
  return (
    <button
      type="button"
      className={`${styles.card} ${quiet ? styles.quiet : ""}`}
      aria-label={label}
      onClick={() => runAction(onPress)}
    >
      <Ink />
      <CardContent channel={channel} sign={sign} />
    </button>
  );
}

/**
 * Shared by the buttons and the lead channel's plain card, so that both look alike. It brings no
 * element of its own and needs the card around it.
 */
function CardContent({ channel, sign }: { channel: FeedChannel; sign: Glyph }): ReactNode {
  return (
    <>
      <NIcon glyph={channelIcon(channel)} size={20} className={styles.icon} />
      <span className={styles.name}>{channel.title}</span>
      <NIcon glyph={sign} size={18} className={styles.sign} />
    </>
  );
}
