/*
 * Checks the grid's arithmetic, the reading of photos page by page, and the window that follows
 * scrolling, all without a browser. Time comes from a fake clock, and the fake server holds back
 * each page until a test releases it, so a test decides what happens between a question and its
 * answer. The scrolling element is a plain object with a scroll position.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../../toolkit/fake-clock.ts";
import { DriveFile } from "../drive-file.ts";
import { PhotoGridLayout } from "./photos-layout.ts";
import { PhotoTimeline } from "./photos-timeline.ts";
import { PhotoGridWindow } from "./photos-window.ts";

const layoutFor = (width: number, ...counts: number[]) =>
  new PhotoGridLayout({ width, gap: 2, headerExtent: 40 }, counts);

test("photos stand in rows below the headings of their sections", () => {
  // 320 / 110 gives 2 columns, raised to the minimum of 3; 700 / 110 gives 6.
  assert.deepEqual(
    [320, 700].map((width) => layoutFor(width).columns),
    [3, 6],
  );
  // Squares of 106, and a section without any.
  const layout = layoutFor(322, 7, 0, 1);
  // Two gaps of 2 leave 318 for three photos, so a line takes 108. Seven photos need 3 lines and a
  // heading, 4 rows; the empty section is just its heading, 40 high.
  assert.deepEqual([layout.firstRow, layout.offset, layout.totalRows], [[0, 4, 5], [0, 40 + 3 * 108, 80 + 3 * 108], 7]);
  for (let row = 0; row < layout.totalRows; row++) {
    const top = layout.offsetOfRow(row);
    // 39 further down is still inside a heading of 40, and well inside a line of photos.
    assert.deepEqual([layout.rowAtOffset(top), layout.rowAtOffset(top + 39)], [row, row]);
  }
  // Row 3 is the third line, so it starts at photo 6. Row 4 is a heading and comes out as (4 - 4 -
  // 1) * 3 = -3.
  assert.deepEqual(
    [3, 4, 6].map((row) => [layout.sectionOfRow(row), layout.firstIndexOf(row)]),
    [
      [0, 6],
      [1, -3],
      [2, 0],
    ],
  );
});

/** 300 months with 500 photos each. */
const months = Array.from({ length: 300 }, (_, i) => ({
  month: `${2026 - Math.floor(i / 12)}-${String(12 - (i % 12)).padStart(2, "0")}`,
  count: 500,
}));

/**
 * Opens a timeline on a server whose pages come only with `answer`. What was asked is noted as
 * month and start, in order.
 */
function openTimeline() {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const server = { isAway: false, newest: "2026-12" };
  const clock = new FakeClock();
  const file = (name: string) =>
    new DriveFile({
      id: name,
      name,
      isFolder: false,
      parentId: null,
      size: 1,
      contentType: "image/jpeg",
      addedAt: 0,
      starred: false,
      thumbUrl: null,
    });
  const api: ConstructorParameters<typeof PhotoTimeline>[0] = {
    async fetchPhotoTimeline() {
      if (server.isAway) throw new Error("no connection");
      return server.newest === "2026-12" ? months : [{ month: server.newest, count: 500 }, ...months];
    },
    async recentFiles({ month, cursor } = {}) {
      const start = Number(cursor ?? 0);
      asked.push(`${month} ${start}`);
      // The outage is looked at after the wait, so a test can still make a page fail that was
      // asked for while the server was there.
      await new Promise<void>((resolve) => answers.push(resolve));
      if (server.isAway) throw new Error("no connection");
      // 500 photos come as pages of 200, 200 and 100; the one from 400 has no cursor after it.
      const items = Array.from({ length: Math.min(200, 500 - start) }, (_, i) => file(`${month} ${start + i}`));
      return { items, nextCursor: start + 200 < 500 ? String(start + 200) : null };
    },
  };
  const timeline = new PhotoTimeline(api, clock);
  const answer = () => {
    // The list is emptied first: pages asked for because of these answers wait for the next call.
    for (const resolve of answers.splice(0)) resolve();
    return clock.advance(0);
  };
  return { timeline, server, asked, clock, answer };
}

test("photos are read as far as somebody looks, and answers for an older timeline are dropped", async () => {
  const { timeline, asked, clock, answer } = openTimeline();
  await clock.advance(0);
  const far = { month: "2026-12", index: 450 };
  timeline.want([far]);
  await answer();
  // The second load starts with a new map, so the month is read from 0 again, while the page from
  // 200 still belongs to the old map.
  await timeline.load();
  // The second page was on its way.
  await answer();
  assert.equal(timeline.photoAt(far), undefined);
  for (let page = 0; page < 3; page++) await answer();
  assert.equal(timeline.photoAt(far)?.name, "2026-12 450");
  assert.deepEqual(
    asked.map((line) => Number(line.split(" ")[1])),
    [0, 200, 0, 200, 400],
  );
});

test("after an outage photos appear by themselves, and new ones take nothing away", async () => {
  const { timeline, server, asked, clock, answer } = openTimeline();
  await clock.advance(0);
  const [far, first] = [250, 0].map((index) => ({ month: "2026-12", index }));
  server.isAway = true;
  timeline.want([far!]);
  await answer();
  await clock.advance(500);
  // The first pause is 1000 ms, so halfway through it nothing has been asked again.
  assert.equal(asked.length, 1);
  await clock.advance(500);
  server.isAway = false;
  await answer();
  server.isAway = true;
  await answer();
  // The page that came in between has set the pause back to 1000 ms; otherwise this would have to
  // be 2000.
  await clock.advance(1000);
  server.isAway = false;
  await answer();
  assert.equal(timeline.photoAt(far!)?.name, "2026-12 250");
  // Page 0 was asked twice and page 200 twice: a failed page doesn't cost the ones before it.
  assert.equal(asked.length, 4);

  server.isAway = true;
  timeline.expectNews();
  await clock.advance(2000);
  assert.deepEqual([timeline.error, timeline.months], [null, months]);
  Object.assign(server, { isAway: false, newest: "2027-01" });
  // The second call finds a timer running and starts no other.
  timeline.expectNews();
  timeline.expectNews();
  await clock.advance(2000);
  assert.equal(timeline.months?.[0]?.month, "2027-01");
  // The new load's page hasn't been answered, so this photo comes from the earlier load.
  assert.equal(timeline.photoAt(first!)?.name, "2026-12 0");
});

test("what one only flies past isn't looked at", async () => {
  const clock = new FakeClock();
  const view = new PhotoGridWindow(clock);
  const layout = layoutFor(412, ...months.map(({ count }) => count));
  const element = { scrollTop: 0 };
  view.layOut(element, layout, 800);
  const start = view.seen.value;
  let looks = 0;
  view.seen.subscribe(() => looks++);
  for (let way = 0; way < 100; way++) {
    // At least seven such steps fit between two looks 120 ms apart, far more than the 800 of the
    // viewport, so none of them counts as looking.
    element.scrollTop += 3000;
    view.follow();
    await clock.advance(16);
  }
  assert.deepEqual([looks, view.seen.value], [0, start]);
  // Time for two looks: the first still finds the last steps, the second finds no movement and
  // reports the rows.
  await clock.advance(300);
  assert.deepEqual([looks, view.seen.value], [1, view.drawn]);
  assert.equal(view.topRow.value, layout.rowAtOffset(300_000));

  // Photos come above: nothing moves.
  const more = new PhotoGridLayout(
    { width: 412, gap: 2, headerExtent: 40 },
    [30, ...months.map(({ count }) => count)],
    ["new", ...layout.names],
  );
  // 30 photos in 3 columns make 10 lines, with the heading 11 rows. The old sections keep their
  // names, by which the window finds them again although their numbers have grown by one.
  const rowsAbove = more.firstRow[1]!;
  const [row, place] = [view.topRow.value, element.scrollTop - layout.offsetOfRow(view.topRow.value)];
  view.layOut(element, more, 800);
  assert.deepEqual(
    [view.topRow.value, element.scrollTop - more.offsetOfRow(row + rowsAbove)],
    [row + rowsAbove, place],
  );
  view.layOut(element, layout, 800);

  // Turned to its side, the screen shows the same photos.
  const [section, index] = [layout.sectionOfRow(view.topRow.value), layout.firstIndexOf(view.topRow.value)];
  // 900 gives 8 columns instead of 3. With other columns the window puts the line that holds the
  // former first photo right at the top.
  const wide = layoutFor(900, ...months.map(({ count }) => count));
  view.layOut(element, wide, 400);
  assert.equal(view.topRow.value, wide.rowOf(section, index));
});
