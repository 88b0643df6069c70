/*
 * Takes one exchange from the question to its outcome within a single bottom sheet. The sheet's
 * state is an offer with an outcome: a null outcome draws the question, any other the answer for
 * its kind. Pressing a button goes through `exchange` to the centre, and the result comes back
 * through `stateOf`, which turns a changed offer into a new question. Once an outcome is on
 * screen, an effect either closes the attempt at the centre or reloads the list. The balance is
 * read live from the centre, so the sums and sentences follow it.
 */
import { type ReactNode, useEffect, useState } from "react";
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import type { NMascotMood } from "../../kit/art/mascot-animation-state.ts";
import { NMascotImage } from "../../kit/art/mascot-image.tsx";
import { NIconTile } from "../../kit/content/rows/icon-tile.tsx";
import { type Glyph, glyphs } from "../../kit/glyphs.ts";
import { showBottomSheet } from "../../kit/overlays/bottom-sheet.tsx";
import { useTheme } from "../../kit/use-theme.tsx";
import type { UiContext } from "../../toolkit/ui-context.ts";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useValue } from "../../toolkit/use-value.ts";
import { activitySectionTitle } from "../activity-sections.ts";
import { missingText, pointsText, rewardLook } from "../rewards.ts";
import type { ExchangeOutcome } from "./activity-center.ts";
import type { ActivityParts } from "./activity-parts.ts";
import { AnswerSheet } from "./answer-sheet.tsx";
import type { WelfareOffer } from "./bridge-methods.ts";
import styles from "./exchange-sheet.module.css";
import { reasonText } from "./failure-text.ts";

/** Asks before points are exchanged, or begins with the `outcome`. Whatever happens, it says where the points are. */
export function showExchange(
  context: UiContext,
  parts: ActivityParts,
  offer: WelfareOffer,
  outcome: ExchangeOutcome | null,
): void {
  const build = (close: () => void) => <ExchangeSheet {...parts} offer={offer} outcome={outcome} close={close} />;
  void showBottomSheet(context, build, { label: offer.reward.label });
}

function ExchangeSheet(
  props: ActivityParts & { offer: WelfareOffer; outcome: ExchangeOutcome | null; close: () => void },
) {
  const { center, open, close } = props;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  // A balance that isn't loaded and one that doesn't exist are treated alike: no sums are shown,
  // and the exchange isn't blocked.
  const balance = useValue(center.balance) ?? null;
  // The props count only for the first render. Offer and outcome change together afterwards, so
  // the price on screen belongs to the outcome beside it.
  const [{ offer, outcome }, setState] = useState(() => stateOf(props.offer, props.outcome));
  // Runs for each new outcome; the question, with null, causes neither call. "unknown" and
  // "elsewhere" take the second branch, since their attempts are still open.
  useEffect(() => {
    // The person reads a final outcome right now, so the attempt is closed. An open one is offered again in the list.
    if (outcome?.kind === "done" || outcome?.kind === "notCharged") void center.acknowledge(outcome.key);
    else if (outcome) void center.welfare.load();
  }, [center, outcome]);

  // Null starts a new attempt, and a key asks about the one it belongs to. The offer comes from
  // the state, so after a change of price the person agrees to the new one.
  async function exchange(openKey: string | null) {
    const next = await center.exchange(offer, openKey);
    // Setting the state leads to the effect above, which acknowledges final outcomes. That may
    // happen only while the sheet is open: after closing, nobody has read the outcome, and the
    // attempt must stay open for the list to tell it.
    if (context.route!.isCurrent) setState(stateOf(offer, next));
    // The sheet was closed meanwhile: the list tells the outcome.
    else await center.welfare.load();
  }
  const price = pointsText(texts, offer.cost);
  const later = { label: texts.pick("先不换", "先不換", "Not now"), onPressed: close };
  const ok = { label: texts.pick("好", "好", "OK"), onPressed: close };

  if (outcome === null) {
    const { icon, hue } = rewardLook(offer.reward);
    // With 120 points and a cost of 150 this is -30: the button is off, and the sums say that 30
    // are missing. At exactly 0 the exchange is still possible. An unknown balance gives null, and
    // the button stays on, leaving the decision to the app.
    const rest = balance === null ? null : balance - offer.cost;
    return (
      <AnswerSheet
        art={<NIconTile icon={icon} hue={hue} size={72} />}
        title={offer.reward.label}
        primary={{
          label: texts.pick(`用 ${price}兑换`, `用 ${price}兌換`, `Exchange ${price}`),
          onPressed: rest !== null && rest < 0 ? null : () => exchange(null),
        }}
        secondary={later}
      >
        {rest !== null && (
          <dl className={styles.sums}>
            <dt>{texts.pick("你的积分", "你的積分", "Your points")}</dt>
            <dd>{balance}</dd>
            <dt>{texts.pick("兑换后", "兌換後", "Afterwards")}</dt>
            <dd>{rest < 0 ? missingText(texts, -rest) : rest}</dd>
          </dl>
        )}
        {offer.cost !== props.offer.cost && (
          <p>{texts.pick("价格刚刚变了。", "價格剛剛變了。", "The price has just changed.")}</p>
        )}
      </AnswerSheet>
    );
  }
  // "changed" has no case here, because `stateOf` has already made a question of it.
  switch (outcome.kind) {
    case "done": {
      // The balance may not be known yet, and whoever has signed out meanwhile has none.
      const left = balance === null ? "" : texts.pick(`, 还有 ${balance}`, `, 還有 ${balance}`, `, ${balance} left`);
      // With 40 points left, the last English sentence ends in ", 40 left."; without a balance it
      // stops after "used".
      return (
        <AnswerSheet
          art={<Face mood="proud" icon={glyphs.check} />}
          title={texts.pick("到账了", "到帳了", "You have it")}
          primary={ok}
          secondary={{ label: activitySectionTitle(texts, "claims"), onPressed: () => open("claims") }}
        >
          <p>{outcome.reward.label}</p>
          <p>{texts.pick(`用了 ${price}${left}。`, `用了 ${price}${left}。`, `${price} used${left}.`)}</p>
        </AnswerSheet>
      );
    }
    case "notCharged": {
      // Null for a code without a text of its own; a general sentence takes its place below.
      const reason = reasonText(texts, outcome.code);
      // Trying again passes null rather than the old key: nothing was charged, and the effect has
      // closed that attempt.
      const retry =
        outcome.code === "unauthenticated"
          ? // Another person may sign in, so the sheet closes and the list is read anew.
            { label: texts.pick("登录", "登入", "Sign in"), onPressed: () => center.signIn().then(close) }
          : { label: texts.pick("重试", "重試", "Retry"), onPressed: () => exchange(null) };
      // With these codes the same request would only be refused again, so OK is the sole button.
      // Any other code, also one that isn't known here, offers the retry and a way out.
      const isFinal = ["insufficient_points", "limit_reached", "sold_out", "gone"].includes(outcome.code);
      return (
        <AnswerSheet
          art={<Face mood="normal" icon={glyphs.info} />}
          title={texts.pick("没有扣积分", "沒有扣積分", "Nothing was charged")}
          primary={isFinal ? ok : retry}
          secondary={isFinal ? null : later}
        >
          <p>
            {reason === null
              ? texts.pick("兑换失败。", "兌換失敗。", "The exchange didn't go through.")
              : reason + texts.pick("。", "。", ".")}
          </p>
          {balance !== null && (
            <p>
              {texts.pick(
                `你的 ${pointsText(texts, balance)}都还在。`,
                `你的 ${pointsText(texts, balance)}都還在。`,
                `You still have all ${pointsText(texts, balance)}.`,
              )}
            </p>
          )}
        </AnswerSheet>
      );
    }
    case "unknown":
      return (
        <AnswerSheet
          art={<Face mood="curious" icon={glyphs.cloudOff} />}
          title={texts.pick("还不知道结果", "還不知道結果", "We don't know yet")}
          primary={{
            label: texts.pick("再问一次", "再問一次", "Ask again"),
            // The key ties this to the attempt that is still open. Null would begin a second
            // exchange while the first may have gone through.
            onPressed: () => exchange(outcome.key),
          }}
          secondary={{ label: texts.pick("以后再问", "以後再問", "Later"), onPressed: close }}
        >
          <p>
            {texts.pick(
              "连接断了, 兑换可能已经完成。\n再问一次, 不会重复扣积分。",
              "連線斷了, 兌換可能已經完成。\n再問一次, 不會重複扣積分。",
              "The connection broke, and the exchange may have gone through.\nAsk again: nothing is charged twice.",
            )}
          </p>
        </AnswerSheet>
      );
    // Neither a retry nor another question is offered, since whoever is signed in now isn't the
    // one who made the exchange.
    case "elsewhere":
      return (
        <AnswerSheet
          art={<Face mood="curious" icon={glyphs.user} />}
          title={texts.pick("账号换了", "帳號換了", "The account has changed")}
          primary={ok}
          secondary={null}
        >
          <p>
            {texts.pick(
              "兑换属于刚才的账号。\n用它登录后, 福利中心会告诉你结果。",
              "兌換屬於剛才的帳號。\n用它登入後, 福利中心會告訴你結果。",
              "The exchange belongs to the account from before.\nSign in with it, and the welfare center tells what became of it.",
            )}
          </p>
        </AnswerSheet>
      );
  }
}

/** When the offer has changed, the sheet asks again, with the new offer. */
function stateOf(offer: WelfareOffer, outcome: ExchangeOutcome | null) {
  // Suppose the sheet was opened at 100 and the app now wants 120: the question returns with 120,
  // and because that differs from the cost in the props, it adds that the price has changed.
  // Dropping the outcome also keeps the effect from acting on it.
  return outcome?.kind === "changed" ? { offer: outcome.offer, outcome: null } : { offer, outcome };
}

/**
 * The theme decides whether a face or a plain icon is shown, so callers pass both, and each has to
 * suit the outcome by itself.
 */
function Face({ mood, icon }: { mood: NMascotMood; icon: Glyph }): ReactNode {
  const { showMascot } = useTheme().tokens;
  return showMascot ? <NMascotImage mood={mood} size={92} /> : <NIconTile icon={icon} size={72} />;
}
