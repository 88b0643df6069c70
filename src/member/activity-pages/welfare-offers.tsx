/*
 * Lists what the activity centre offers for points, with a card for each offer, and starts an
 * exchange or asks again about one that is still open. The offers and the balance live in
 * `center`, which travels down through `parts`; the cards only read them, so a change there
 * redraws them. Both kinds of button end in `showExchange`: asking again hands it the answer of
 * `center.exchange`, while a new exchange hands it null, since nothing has been sent from here
 * yet.
 */
import { pagesLocalizationsOf } from "../../base/localizations.ts";
import { NActionButton } from "../../kit/content/controls/action-button.tsx";
import { NIconTile } from "../../kit/content/rows/icon-tile.tsx";
import { NSurfaceCard } from "../../kit/content/tiles/surface-card.tsx";
import { useUiContext } from "../../toolkit/ui-context.tsx";
import { useNotifier, useValue } from "../../toolkit/use-value.ts";
import { missingText, pointsText, rewardLook } from "../rewards.ts";
import type { ActivityParts } from "./activity-parts.ts";
import { sentencesOf, type WelfareOffer } from "./bridge-methods.ts";
import { showExchange } from "./exchange-sheet.tsx";
import { NoteCard } from "./held-card.tsx";
import { SmallPrint } from "./small-print.tsx";
import styles from "./welfare-offers.module.css";

/** What points can be exchanged for. */
export function WelfareOffers(parts: ActivityParts) {
  const texts = pagesLocalizationsOf(useUiContext());
  // The `!` only satisfies the type checker: without a value the destructuring throws, so the
  // offers must be loaded before this is rendered.
  const { items, rules } = useNotifier(parts.center.welfare).value!;
  // Only an app with ads offers days without them, and there VIP has none either.
  const hasAds = items.some(({ reward }) => reward.kind === "no_ads");
  return (
    <>
      <div className={styles.offers}>
        {items.map((offer) => (
          <Offer key={offer.id} {...parts} offer={offer} hasAds={hasAds} />
        ))}
      </div>
      {items.length === 0 && (
        <NoteCard text={texts.pick("现在没有可兑换的", "現在沒有可兌換的", "Nothing to exchange for right now")} />
      )}
      <SmallPrint sentences={sentencesOf(rules, "welfare")} />
    </>
  );
}

function Offer({ offer, hasAds, ...parts }: ActivityParts & { offer: WelfareOffer; hasAds: boolean }) {
  const texts = pagesLocalizationsOf(useUiContext());
  const { reward, stock, soldOut, pendingKey } = offer;
  const { icon, hue, note } = rewardLook(reward, { hasAds });
  // The order decides: an offer that is sold out today says so even with a stock of 5, and only
  // then does a stock of 0 read as none left this month.
  const left = soldOut
    ? texts.pick("今天兑完了", "今天兌完了", "Sold out today")
    : stock === 0
      ? texts.pick("本月已换完", "本月已換完", "None left this month")
      : texts.pick(`本月还可换 ${stock} 次`, `本月還可換 ${stock} 次`, `${stock} left this month`);
  return (
    <NSurfaceCard>
      <div className={styles.offer}>
        <NIconTile icon={icon} hue={hue} size={56} />
        <div className={styles.texts}>
          <h2>{reward.label}</h2>
          {pendingKey ? (
            <p className={styles.open}>
              {texts.pick("上次兑换还不知道结果", "上次兌換還不知道結果", "Your last exchange: we don't know yet")}
            </p>
          ) : (
            <>
              {note && <p>{texts.pick(...note)}</p>}
              <p>{left}</p>
            </>
          )}
        </div>
        <OfferAction {...parts} offer={offer} />
      </div>
    </NSurfaceCard>
  );
}

/** The price is on the button; what can't be had says why instead. */
function OfferAction({ offer, ...parts }: ActivityParts & { offer: WelfareOffer }) {
  const { center } = parts;
  const context = useUiContext();
  const texts = pagesLocalizationsOf(context);
  const { id, cost, stock, pendingKey } = offer;
  const price = pointsText(texts, cost);
  const balance = useValue(center.balance);
  // An open exchange goes before price, balance and stock. It is sent again with the key it
  // already has, because a new key would make it a second exchange.
  if (pendingKey) {
    return (
      <NActionButton
        label={texts.pick("再问一次", "再問一次", "Ask again")}
        size="compact"
        onPressed={async () => showExchange(context, parts, offer, await center.exchange(offer, pendingKey))}
      />
    );
  }
  // With a cost of 500 and a balance of 320, 180 are missing and the price is plain text; from 500
  // on it is a button. A balance that isn't a number counts as nothing missing, so whoever hasn't
  // signed in still gets the button.
  const missing = typeof balance === "number" ? cost - balance : 0;
  if (missing > 0 || stock === 0) {
    return (
      <div className={styles.price}>
        {price}
        {stock > 0 && <span>{missingText(texts, missing)}</span>}
      </div>
    );
  }
  const ask = async () => {
    if (balance === null && !(await center.signIn())) return;
    // Looked up again by id, because `offer` dates from the last render and signing in may have
    // changed the list. If the offer has gone, the press does nothing.
    const current = center.welfare.value!.items.find((other) => other.id === id);
    // Whoever has signed in may have too little, or an exchange of their own that is open.
    if (current && !current.pendingKey && current.stock > 0) showExchange(context, parts, current, null);
  };
  return <NActionButton label={price} size="compact" onPressed={ask} />;
}
