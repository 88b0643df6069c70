/*
 * Opens a bottom sheet that offers to make up one missed day for points, and carries out the
 * choice. showMakeUp owns the request and the closing; MakeUpSheet works out the texts and whether
 * the balance is enough. The hub answer must be loaded before it opens.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NIconTile } from "../../kit/content/rows/icon-tile.tsx";
import { glyphs } from "../../kit/glyphs.ts";
import { showBottomSheet } from "../../kit/overlays/bottom-sheet.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { missingText, pointsText } from "../rewards.ts";
import type { ActivityCenter } from "./activity-center.ts";
import { AnswerSheet } from "./answer-sheet.tsx";

/** Asks whether a missed day is worth its price. */
export function showMakeUp(context: UiContext, center: ActivityCenter, day: number, onDone: () => void): void {
  void showBottomSheet(context, (close) => (
    <MakeUpSheet
      center={center}
      day={day}
      onDecline={close}
      onMakeUp={async () => {
        // onDone runs only after makeUp succeeds, so a refused day isn't marked as new. The sheet
        // closes either way, and the error still passes on to whoever called onMakeUp.
        try {
          await center.makeUp(day);
          onDone();
        } finally {
          close();
        }
      }}
    />
  ));
}

function MakeUpSheet(props: {
  center: ActivityCenter;
  day: number;
  onDecline: () => void;
  onMakeUp: () => Promise<void>;
}) {
  const { center, day, onDecline, onMakeUp } = props;
  const texts = pagesLocalizationsOf(useUiContext());
  const { year, month, dayPoints, makeupCost, makeupLeft } = center.hub.value!.sign;
  const balance = center.balance.value ?? null;
  // An unknown balance counts as enough, which leaves the button on. At a cost of 50, a balance of
  // 30 gives 20 missing and switches it off; a balance of 80 gives -30, and it stays on.
  const missing = balance === null ? 0 : makeupCost - balance;
  const gift = pointsText(texts, dayPoints[day] ?? 0);
  const price = pointsText(texts, makeupCost);
  // Has to be UTC like the Date.UTC it formats: midnight UTC is still the day before in zones west
  // of it.
  const date = new Intl.DateTimeFormat("en-GB", { day: "numeric", month: "long", timeZone: "UTC" });
  return (
    <AnswerSheet
      art={<NIconTile icon={glyphs.rotateCcw} hue="purple" size={72} />}
      title={texts.pick(
        `补签 ${month} 月 ${day} 日?`,
        `補籤 ${month} 月 ${day} 日?`,
        `Make up ${date.format(Date.UTC(year, month - 1, day))}?`,
      )}
      primary={{
        label: texts.pick(`用 ${price}补签`, `用 ${price}補籤`, `Make up for ${price}`),
        onPressed: missing > 0 ? null : onMakeUp,
      }}
      secondary={{ label: texts.pick("先不补", "先不補", "Not now"), onPressed: onDecline }}
    >
      <p>
        {texts.pick(
          `得到那天的 ${gift}, 也算进这个月。`,
          `得到那天的 ${gift}, 也算進這個月。`,
          `You get that day's ${gift}, and it counts towards the month.`,
        )}
      </p>
      <p>
        {missing > 0
          ? missingText(texts, missing)
          : texts.pick(
              `本月还能补 ${makeupLeft} 次。`,
              `本月還能補 ${makeupLeft} 次。`,
              `${makeupLeft} left this month.`,
            )}
      </p>
    </AnswerSheet>
  );
}
