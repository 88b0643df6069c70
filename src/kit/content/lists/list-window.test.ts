/*
 * Drives a list window with a plain object as the scrolled element and a clock moved by hand, so
 * that scrolling, pauses and reads come in a fixed order. The helper attaches a source before it
 * lays the list out, since the layout works on both source and element. The tests then compare the
 * pages asked for, the first visible item and the scroll offset.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { FakeClock } from "../../../toolkit/fake-clock.ts";
import { DriveFileList } from "./drive-file-list.ts";
import { type ListLayout, ListWindow } from "./list-window.ts";

const rows: ListLayout = {
  count: 100_000,
  columns: 1,
  rowExtent: 72,
  headerHeight: 40,
  paddingTop: 8,
  paddingBottom: 0,
  viewport: 720,
};

/** A list as a component shows it: `scroll` is the person, and `asked` the pages that were read for it. */
async function showList() {
  const asked: number[] = [];
  const open = () =>
    new DriveFileList<number>(async ({ offset }) => {
      asked.push(offset / 200);
      return { items: Array(200).fill(0), hasMore: true, nextCursor: `${offset + 200}`, total: rows.count };
    });
  const clock = new FakeClock();
  // Setting `scrollTop` here raises no event, so `scroll` has to call `follow` itself.
  const element = { scrollTop: 0 };
  const list = new ListWindow<number>(clock);
  const files = open();
  await clock.advance(0);
  const detach = list.attach(files, element);
  list.layOut(rows);
  const scroll = (top: number) => {
    element.scrollTop = top;
    list.follow();
  };
  return { list, files, open, clock, element, scroll, asked, detach };
}

test("what one only passes by isn't read, what is there after a pause is", async () => {
  const { files, clock, scroll, asked } = await showList();
  asked.length = 0;
  for (let top = 0; top <= 720_000; top += 7200) {
    scroll(top);
    await clock.advance(100);
  }
  assert.deepEqual(asked, []);
  // With the last 100 this makes the 120 ms of rest. Items 9999 to 10009 are then visible, on
  // pages 49 and 50; page 51 is read as well.
  await clock.advance(20);
  assert.deepEqual(asked, [49, 50, 51]);
  assert.equal(files.firstVisible.value, Math.floor((720_000 - 48) / 72));
});

test("the first item stays at the top when the columns change, and in place when the header grows", async () => {
  const { list, files, element, scroll } = await showList();
  scroll(48 + 72 * 500);
  list.layOut({ ...rows, columns: 3, rowExtent: 130 });
  // Item 500 is in row 166, which begins with 498; the anchor of the jump keeps 500 as the first.
  assert.deepEqual([files.firstVisible.value, element.scrollTop], [500, 48 + 130 * 166]);
  list.layOut({ ...rows, columns: 3, rowExtent: 130, headerHeight: 140 });
  assert.deepEqual([files.firstVisible.value, element.scrollTop], [500, 148 + 130 * 166]);
  files.jumpTo(2);
  assert.equal(element.scrollTop, 0);
});

test("another list begins where it was left, also when it was sent there before it could be seen", async () => {
  const { list, files, open, clock, element, scroll, detach } = await showList();
  scroll(48 + 72 * 300);
  detach();
  const other = open();
  // No window is attached to this source yet, so its first layout has to pick the target up.
  other.jumpTo(7000);
  await clock.advance(0);
  const detachOther = list.attach(other, element);
  list.layOut(rows);
  assert.equal(element.scrollTop, 48 + 72 * 7000);
  detachOther();
  list.attach(files, element);
  list.layOut(rows);
  assert.equal(element.scrollTop, 48 + 72 * 300);
});
