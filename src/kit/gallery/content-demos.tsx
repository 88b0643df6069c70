/*
 * Shows buttons, icons, rows, groups, downloads, scroll hints and a calendar in their states, one
 * component for each page. Most data is fixed, and handlers either change local state, show a
 * toast or do nothing. The calendar, the buttons and the downloads derive what they pass down from
 * a small piece of state, so a press can be followed through a new render. A picture drawn on a
 * canvas serves as the thumbnail wherever a row needs one, without loading a file.
 */
import { type ReactNode, useRef, useState } from "react";
import type { PictureSource } from "../../toolkit/picture-cache.ts";
import { Picture } from "../../toolkit/pictures.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { NActionButton } from "../content/controls/action-button.tsx";
import { NDesktopButton } from "../content/controls/desktop-button.tsx";
import { NToolbarButton } from "../content/controls/toolbar-button.tsx";
import { NListFooter } from "../content/lists/list-footer.tsx";
import { NScrollHints } from "../content/lists/scroll-hints.tsx";
import { NBadge, NCountBadge } from "../content/rows/badges.tsx";
import { NDownloadRow } from "../content/rows/download-row.tsx";
import { NListRow } from "../content/rows/file-thumbnail.tsx";
import { NIconTile } from "../content/rows/icon-tile.tsx";
import { NInfoRow } from "../content/rows/info-row.tsx";
import { NListGroup } from "../content/rows/list-group.tsx";
import { NListTile } from "../content/rows/list-tile.tsx";
import { NNoticeBanner } from "../content/rows/notice-banner.tsx";
import { NProgressRow } from "../content/rows/progress-row.tsx";
import { type NCalendarDay, NCalendarGrid } from "../content/tiles/calendar-grid.tsx";
import { NNumberCell, type NNumberCellItem } from "../content/titles/number-cell.tsx";
import { glyphs } from "../glyphs.ts";
import { showToast } from "../overlays/toasts.tsx";
import { useTheme } from "../use-theme.tsx";
import { DemoPage, State } from "./demo-page.tsx";

/**
 * The keys are the names that pick a page. The gallery merges the maps of its demo files into one
 * object, so a key used in two files would keep only the entry merged last. Each function returns
 * an element rather than calling the component, which lets React give the component its own hooks.
 */
export const demos: Readonly<Record<string, () => ReactNode>> = {
  Buttons: () => <Buttons />,
  Icons: () => <Icons />,
  Rows: () => <Rows />,
  Groups: () => <Groups />,
  Downloads: () => <Downloads />,
  Scrolling: () => <Scrolling />,
  Calendar: () => <Calendar />,
};

function Calendar() {
  // Order matters here: new days go to the end, and the position in the list tells the days done
  // at the start from those added since.
  const [done, setDone] = useState([1, 2, 3, 5, 8, 9]);
  const today = 14;
  const checkIn = (day: number) => setDone((days) => [...days, day]);
  // `Array.from` calls this with an undefined value and a zero-based index, so index 0 becomes day
  // 1 and index 30 becomes day 31.
  const dayOf = (_: unknown, i: number): NCalendarDay => {
    const day = i + 1;
    // Done is tested before today, so day 14 turns from "today" to "done" once it is checked in. A
    // past day that was not done falls through to "upcoming" and is told apart in the next step.
    const state = done.includes(day) ? "done" : day === today ? "today" : "upcoming";
    // With today at 14, day 4 is missed and gets an offer, while day 20 is still to come and gets
    // none. Day 14 itself has the state "today" and so can't count as missed.
    const isMissed = state === "upcoming" && day < today;
    // Making up a day appends it to `done`; on the next render it is no longer missed and its
    // offer is gone, which keeps a day from being added twice this way.
    const offer = isMissed ? { icon: glyphs.rotateCcw, label: `Make up ${day}`, onTap: () => checkIn(day) } : null;
    // The six starting days hold positions 0 to 5, so only days added on this page are fresh.
    // Changing the number of starting days means changing this 5 as well.
    return { label: `${day}`, reward: "+10", state, isFresh: state === "done" && done.indexOf(day) > 5, offer };
  };
  return (
    <DemoPage title="Calendar">
      <State name="A month" wide>
        <NCalendarGrid days={Array.from({ length: 31 }, dayOf)} leading={4} />
        <NActionButton label="Check in" filled onPressed={done.includes(today) ? null : () => checkIn(today)} />
      </State>
    </DemoPage>
  );
}

function Buttons() {
  // One counter for nearly every enabled button, shown under "Pressed", so a press that should not
  // count, such as one on a busy button, can be seen there.
  const [presses, setPresses] = useState(0);
  const press = () => setPresses((count) => count + 1);
  // Holds the promise of the running save together with its resolver. A ref keeps it between
  // renders without causing one, and the initial value lets "End saving" be pressed before any
  // save has begun.
  const work = useRef(Promise.withResolvers<void>());
  const save = () => {
    // A settled promise can't become pending again, so each save needs a new one. "End saving"
    // reads the ref when pressed and therefore ends the save started last.
    work.current = Promise.withResolvers();
    return work.current.promise;
  };
  // The rejected promise is returned to the button, so this shows how the button deals with an
  // action that fails.
  const fail = () => Promise.reject(new Error("the action failed"));
  return (
    <DemoPage title="Buttons">
      <State name="Whole width" wide>
        <NActionButton label="Filled" filled onPressed={press} />
        <NActionButton label="Outlined" onPressed={press} />
        <NActionButton label="Text" textOnly onPressed={press} />
      </State>
      <State name="Compact">
        <NActionButton label="Filled" filled size="compact" onPressed={press} />
        <NActionButton label="Outlined" size="compact" onPressed={press} />
        <NActionButton label="Text" textOnly size="compact" onPressed={press} />
        <NActionButton label="Price" trailingText="200 points" size="compact" onPressed={press} />
      </State>
      <State name="Danger">
        <NActionButton label="Delete" filled danger size="compact" onPressed={press} />
        <NActionButton label="Delete" danger size="compact" onPressed={press} />
        <NActionButton label="Delete" danger textOnly size="compact" onPressed={press} />
      </State>
      <State name="Disabled">
        <NActionButton label="Filled" filled size="compact" onPressed={null} />
        <NActionButton label="Outlined" size="compact" onPressed={null} />
        <NActionButton label="Text" textOnly size="compact" onPressed={null} />
      </State>
      <State name="Busy">
        <NActionButton label="Filled" filled busy size="compact" onPressed={press} />
        <NActionButton label="Outlined" busy size="compact" onPressed={press} />
        <NActionButton label="Save" filled size="compact" onPressed={save} />
        <NActionButton label="End saving" textOnly size="compact" onPressed={() => work.current.resolve()} />
        <NActionButton label="Fail" size="compact" onPressed={fail} />
      </State>
      <State name="Pressed">
        <output>{presses}</output>
      </State>
      <State name="In dense panels">
        {(["primary", "secondary", "text", "danger", "warning"] as const).map((kind) => (
          <NDesktopButton key={kind} label={kind} kind={kind} onPressed={press} />
        ))}
        <NDesktopButton label="Check" kind="secondary" compact icon={glyphs.search} onPressed={press} />
        <NDesktopButton label="Disabled" kind="primary" compact onPressed={null} />
      </State>
    </DemoPage>
  );
}

function Icons() {
  // Only the enabled boxed button displays this value, but the enabled search and filled buttons
  // flip it too, so pressing them has a visible effect.
  const [active, setActive] = useState(true);
  const toggle = () => setActive(!active);
  return (
    <DemoPage title="Icons">
      <State name="Tiles">
        <NIconTile icon={glyphs.download} hue="blue" />
        <NIconTile icon={glyphs.download} hue="purple" count={7} />
        <NIconTile icon={glyphs.download} hue="pink" />
        <NIconTile icon={glyphs.download} hue="cyan" count={100} />
        <NIconTile icon={glyphs.download} active />
        <NIconTile hue="purple">N</NIconTile>
      </State>
      <State name="Badges">
        <NBadge text="Accent" tone="accent" />
        <NBadge text="Neutral" tone="neutral" />
        <NBadge text="Danger" tone="danger" />
        <NBadge text="Brand" tone="brand" />
        <NCountBadge count={5} />
        <NCountBadge count={12345} />
      </State>
      <State name="Toolbar buttons">
        <NToolbarButton icon={glyphs.search} label="Search" onPressed={toggle} />
        <NToolbarButton icon={glyphs.search} label="Search, disabled" />
        <NToolbarButton icon={glyphs.download} label="Boxed" boxed active={active} onPressed={toggle} />
        <NToolbarButton icon={glyphs.download} label="Boxed, disabled" boxed />
        <NToolbarButton icon={glyphs.download} label="Filled" filled onPressed={toggle} />
        <NToolbarButton icon={glyphs.download} label="Filled, disabled" filled />
      </State>
    </DemoPage>
  );
}

function Rows() {
  const context = useUiContext();
  // Returns a handler instead of showing the toast at once. Without the second arrow, each
  // `tell(...)` in the markup would call `showToast` during rendering.
  const tell = (text: string) => () => showToast(context, text);
  return (
    <DemoPage title="Rows">
      <NListTile title="A plain tile" />
      <NListTile
        title="A tile that can be pressed"
        subtitle="With a subtitle that is longer than the line on which it stands, so it is cut"
        onTap={tell("Tapped")}
        onLongPress={tell("Held")}
        trailing={<NToolbarButton icon={glyphs.x} label="Remove" onPressed={tell("Removed")} />}
      />
      <NInfoRow title="Downloads" subtitle="3 files" icon={glyphs.download} chevron onTap={tell("Downloads")} />
      <NInfoRow
        title="Search engine"
        icon={glyphs.search}
        hue="purple"
        trailing="Nimbrel"
        chevron
        onTap={tell("Search")}
      />
      <NInfoRow
        title="With chips"
        icon={glyphs.search}
        hue="cyan"
        chips={[<NBadge key="new" text="New" tone="brand" />, <NBadge key="beta" text="Beta" tone="neutral" />]}
      />
    </DemoPage>
  );
}

function Scrolling() {
  const { colors } = useTheme();
  // The same elements go into several boxes. React elements are only descriptions, so each place
  // mounts its own tiles. The titles are unique within the list and can serve as keys.
  const items = Array.from({ length: 30 }, (_, i) => `Item ${i + 1}`).map((title) => (
    <NListTile key={title} title={title} onTap={() => {}} />
  ));
  // A flex box of fixed height gives the list a limit to scroll within. The box marked "plain"
  // repeats the size without flex, to show the hints inside an ordinary block, and the last box
  // holds just three items.
  const box = { display: "flex", height: 320, width: 160 };
  return (
    <DemoPage title="Scrolling">
      <State name="Hints">
        <div style={box} data-testid="chevrons">
          <NScrollHints color={colors.onSurfaceVariant} style="chevron" snapStep={48}>
            {items}
          </NScrollHints>
        </div>
        <div style={box} data-testid="lines">
          <NScrollHints color={colors.onSurfaceVariant} style="line">
            {items}
          </NScrollHints>
        </div>
        <div style={{ height: 320, width: 160 }} data-testid="plain">
          <NScrollHints color={colors.onSurfaceVariant} style="line">
            {items}
          </NScrollHints>
        </div>
        <div style={box}>
          <NScrollHints color={colors.onSurfaceVariant} style="chevron">
            {items.slice(0, 3)}
          </NScrollHints>
        </div>
      </State>
    </DemoPage>
  );
}

function Groups() {
  // Rows get a handler that does nothing so that they appear as rows that can be tapped. One
  // progress row below is given 1.4 on purpose beside the text "3/3", a value above a full 1.
  const tap = () => {};
  return (
    <DemoPage title="Groups">
      <NListGroup title="General">
        <NInfoRow title="Search engine" icon={glyphs.search} trailing="Nimbrel" chevron onTap={tap} />
        <NInfoRow
          title="Downloads"
          subtitle="Where files are kept"
          icon={glyphs.download}
          hue="purple"
          chevron
          onTap={tap}
        />
        <MoreRows />
      </NListGroup>
      <NListGroup>
        <NProgressRow title="Storage" subtitle="12.4 GB of 20 GB" progress={0.62} progressText="62%" />
        <NProgressRow title="Read three articles" caption="+20 points" progress={1.4} progressText="3/3" />
      </NListGroup>
      <State name="Notices" wide>
        <NNoticeBanner
          message="Signing out removes the history from this device."
          icon={glyphs.alertTriangle}
          tone="danger"
        />
        <NNoticeBanner message="Bookmarks stay." icon={glyphs.info} tone="neutral" />
        <NNoticeBanner message="Syncing is on." icon={glyphs.info} tone="accent" />
      </State>
    </DemoPage>
  );
}

/**
 * A single constant shared by the group row and the video thumbnails, so they ask for the picture
 * under the same key. Another picture would need a key of its own.
 */
const colourful: PictureSource = {
  key: "colourful",
  // Draws a diagonal gradient from the top left to the bottom right corner and resolves to it as
  // an encoded image. The size of 640 by 360 has the ratio 16:9, the same as the wide thumbnail
  // among the downloads.
  async read() {
    const canvas = new OffscreenCanvas(640, 360);
    // `getContext` can return null by its type. This canvas is new and has no context of another
    // kind yet, so a 2D context is expected here.
    const context = canvas.getContext("2d")!;
    const fill = context.createLinearGradient(0, 0, 640, 360);
    fill.addColorStop(0, "#5fdbff");
    fill.addColorStop(1, "#de78fc");
    context.fillStyle = fill;
    context.fillRect(0, 0, 640, 360);
    return canvas.convertToBlob();
  },
};

/**
 * Being a component, it reaches the group as one child although it renders two rows through a
 * fragment. This shows how a group looks when its rows are not all its direct children.
 */
function MoreRows() {
  const film = <Picture source={colourful} />;
  return (
    <>
      <NInfoRow title="Without an icon" chevron onTap={() => {}} />
      <NInfoRow title="With a picture" subtitle="As wide as a film" wideLeading leading={film} onTap={() => {}} />
    </>
  );
}

/**
 * `as const` keeps the literal names, which lets each one be passed as `kind`; a plain string
 * array would lose them.
 */
const kinds = ["folder", "image", "video", "audio", "document", "archive", "other"] as const;
/**
 * The labels are used as React keys and, in the selectable cells, as names in `picked`, so they
 * must stay unique.
 */
const cells: readonly NNumberCellItem[] = [
  { label: "1" },
  { label: "2", current: true },
  { label: "3", badge: "VIP" },
  { label: "4", muted: true },
];

function Downloads() {
  // One list for two selections: file names of the rows and labels of the number cells. They don't
  // collide, and one of each is picked at the start.
  const [picked, setPicked] = useState<readonly string[]>(["film.mp4", "3"]);
  // Builds a new array each time, since React would skip the render if the old one were changed in
  // place. From ["film.mp4", "3"], toggling "3" leaves ["film.mp4"], and toggling "1" then gives
  // ["film.mp4", "1"].
  const toggle = (name: string) =>
    setPicked((old) => (old.includes(name) ? old.filter((other) => other !== name) : [...old, name]));
  const action = { icon: glyphs.x, label: "Cancel", onPressed: () => {} };
  // Spread first into each row, so props written after it win. The selecting rows keep the "12 MB"
  // text but replace the empty `onTap` with the toggle; the rows above them do the reverse.
  const row = { statusText: "12 MB", action, onTap: () => {} };
  return (
    <DemoPage title="Downloads">
      <NDownloadRow {...row} title="film.mp4" kind="video" progress={0.4} statusText="4 of 10 MB · 1.2 MB/s" />
      <NDownloadRow {...row} title="archive.zip" kind="archive" indeterminate statusText="3 MB" tags={["ZIP"]} />
      <NDownloadRow {...row} title="song.mp3" kind="audio" progress={0.7} mutedProgress statusText="Paused" />
      <NDownloadRow {...row} title="paper.pdf" kind="document" tone="error" statusText="The server didn't answer" />
      <NDownloadRow {...row} title="gone.jpg" kind="image" tone="dimmed" statusText="Deleted" />
      {["film.mp4", "song.mp3"].map((name) => (
        <NDownloadRow
          {...row}
          key={name}
          title={name}
          kind="video"
          selecting
          selected={picked.includes(name)}
          onTap={() => toggle(name)}
        />
      ))}
      <State name="Thumbnails">
        {kinds.map((kind) => (
          <NListRow key={kind} kind={kind} size={40} />
        ))}
        <NListRow kind="video" picture={colourful} size={72} label="HD" durationLabel="12:30" />
        <div style={{ width: 160 }}>
          <NListRow kind="video" picture={colourful} aspectRatio={16 / 9} label="HD" durationLabel="1:12:30" />
        </div>
      </State>
      <State name="Numbers">
        {cells.map((item) => (
          <div key={item.label} style={{ width: 64 }}>
            <NNumberCell item={item} onTap={() => {}} />
          </div>
        ))}
        {cells.map((item) => (
          <div key={item.label} style={{ width: 64 }}>
            <NNumberCell item={item} selectable picked={picked.includes(item.label)} onTap={() => toggle(item.label)} />
          </div>
        ))}
      </State>
      <State name="List ends" wide>
        <NListFooter busy />
        <NListFooter message="You're all caught up" />
        <NListFooter message="Loading failed" retryLabel="Try again" onRetry={() => {}} />
      </State>
    </DemoPage>
  );
}
