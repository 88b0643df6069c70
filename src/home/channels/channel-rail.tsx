/*
 * Draws a vertical rail with the logo on top, a scrolling strip of channels in the middle and a
 * row of actions at the end. The parent holds the selection: a tap reports the channel's index,
 * and the indicator moves when selectedIndex comes back changed. Channels and actions are drawn
 * with the same dock item, but only channels take part in the strip's selection.
 */
import { withOpacity } from "../../base/color.ts";
import { BrandLogo } from "../../brand/brand-logo-view.tsx";
import { NBreathingLogoTile } from "../../kit/art/breathing-logo-tile.tsx";
import { NTabIndicatorPill } from "../../kit/art/tab-indicator-pill.tsx";
import { NDockItem } from "../../kit/content/controls/dock-item.tsx";
import { NTabStrip } from "../../kit/content/controls/tab-strip.tsx";
import { NScrollHints } from "../../kit/content/lists/scroll-hints.tsx";
import type { Glyph } from "../../kit/glyphs.ts";
import { useTheme } from "../../kit/use-theme.tsx";
import styles from "./channel-rail.module.css";

export interface FeedRailEntry {
  readonly icon: Glyph;
  readonly label: string;
}

const MARK_SIZE = 44;
/**
 * The step to which the channel list snaps. It should agree with the height that a dock item takes
 * up, or entries would come to rest cut off.
 */
const ENTRY_HEIGHT = 66;
/**
 * Stands in for an animated value that never changes: it stays 0, and subscribing does nothing but
 * return an empty unsubscribe function.
 */
const still = { value: 0, subscribe: () => () => {} };

/** The channels beside a wide page, and below them what can be done with them. */
export function FeedChannelRail(props: {
  channels: readonly FeedRailEntry[];
  selectedIndex: number;
  onSelect: (index: number) => unknown;
  /**
   * These stay outside the scrolling part and are never drawn as selected. Their labels serve as
   * React keys, so no two may be the same.
   */
  actions: readonly (FeedRailEntry & { readonly onTap: () => unknown })[];
}) {
  const { channels, selectedIndex, onSelect, actions } = props;
  const { colors, tokens } = useTheme();
  return (
    <nav className={styles.rail}>
      <NBreathingLogoTile>
        <BrandLogo size={MARK_SIZE} />
      </NBreathingLogoTile>
      <div className={styles.channels}>
        <NScrollHints style="chevron" snapStep={ENTRY_HEIGHT} color={withOpacity(colors.onSurface, 0.72)}>
          <NTabStrip
            direction="vertical"
            count={channels.length}
            selectedIndex={selectedIndex}
            railStretch={tokens.railStretch}
            itemBuilder={(item) => {
              // The strip's count is channels.length, so the index is expected to lie within the
              // list.
              const { icon, label } = channels[item.index]!;
              return <NDockItem icon={icon} label={label} item={item} onTap={() => onSelect(item.index)} />;
            }}
            indicator={<NTabIndicatorPill />}
          />
        </NScrollHints>
      </div>
      {actions.map(({ icon, label, onTap }, i) => (
        <NDockItem
          key={label}
          icon={icon}
          label={label}
          item={{ index: i, selected: false, selection: still, pulse: still }}
          onTap={onTap}
        />
      ))}
    </nav>
  );
}
