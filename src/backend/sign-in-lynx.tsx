import { NMascotStill } from "../kit/art/mascot-image.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import styles from "./sign-in-lynx.module.css";

/** The brand's character holds the card below it. While a password is typed, it closes its eyes. */
export function SignInLynx() {
  const { showMascot } = useTheme().tokens;
  if (!showMascot) return <div className={styles.none} />;
  return (
    <div className={styles.lynx} aria-hidden="true">
      <div className={styles.head}>
        <div className={styles.awake}>
          <NMascotStill mood="happy" size={120} />
        </div>
        <div className={styles.asleep}>
          <NMascotStill mood="sleepy" size={120} />
        </div>
      </div>
      <span className={styles.paw} />
      <span className={styles.paw} />
    </div>
  );
}
