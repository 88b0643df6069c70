import { open } from "node:fs/promises";

/** What cameras write stands at the beginning, or behind a picture of usual size. */
const LOOKED_THROUGH = 32 * 1024 * 1024;
const MARK = Buffer.from("Exif\0\0");
/** The mark may also occur by chance: the real one is among the first few. */
const MOST_MARKS = 8;

const CAMERA_FACTS = 0x8769;
const TAKEN = 0x9003;
const DIGITIZED = 0x9004;

/**
 * When a photo was taken, by the clock that its camera showed: that time in UTC, wherever it was. Null when the file
 * doesn't tell.
 */
export async function whenTaken(path: string): Promise<number | null> {
  await using file = await open(path);
  const { size } = await file.stat();
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(Math.min(size, LOOKED_THROUGH)));
  const bytes = buffer.subarray(0, bytesRead);
  let mark = bytes.indexOf(MARK);
  for (let tries = 0; mark >= 0 && tries < MOST_MARKS; tries++) {
    const date = dateIn(bytes.subarray(mark + MARK.length));
    if (date !== null) return date;
    mark = bytes.indexOf(MARK, mark + 1);
  }
  return null;
}

/** The facts are lists of numbered entries, which point to each other by their places. */
function dateIn(facts: Buffer): number | null {
  const order = facts.toString("latin1", 0, 2);
  if (order !== "II" && order !== "MM") return null;
  const isLittle = order === "II";
  const view = new DataView(facts.buffer, facts.byteOffset, facts.length);
  const factOf = (list: number, wanted: number): number | null => {
    const count = view.getUint16(list, isLittle);
    for (let entry = list + 2; entry < list + 2 + count * 12; entry += 12) {
      if (view.getUint16(entry, isLittle) === wanted) return view.getUint32(entry + 8, isLittle);
    }
    return null;
  };
  try {
    const camera = factOf(view.getUint32(4, isLittle), CAMERA_FACTS);
    const place = camera === null ? null : (factOf(camera, TAKEN) ?? factOf(camera, DIGITIZED));
    return place === null ? null : parseDate(facts.toString("latin1", place, place + 19));
  } catch (error) {
    // An entry points beyond the end of the file.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

/** "2019:07:14 18:03:22"; a camera whose clock was never set writes zeros or blanks. */
function parseDate(text: string): number | null {
  const match = /^((?:1[89]|2\d)\d\d):(\d\d):(\d\d) (\d\d:\d\d:\d\d)$/.exec(text);
  const time = match ? Date.parse(`${match[1]}-${match[2]}-${match[3]}T${match[4]}Z`) : Number.NaN;
  return Number.isNaN(time) ? null : time;
}
