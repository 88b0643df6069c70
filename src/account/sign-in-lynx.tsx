import { NMascotStill } from "../kit/art/mascot-image.tsx";
import { NMascotOnEdge } from "../kit/art/mascot-on-edge.tsx";
import { useTheme } from "../kit/use-theme.tsx";
import styles from "./sign-in-lynx.module.css";

/** The brand's character holds the card below it. While a password is typed, it closes its eyes. */
export function SignInLynx() {
  const { showMascot } = useTheme().tokens;
  if (!showMascot) return <div className={styles.none} />;
  return (
    <NMascotOnEdge size={120} className={styles.lynx}>
      <div className={styles.awake}>
        <NMascotStill mood="happy" size={120} />
      </div>
      <div className={styles.asleep}>
        <NMascotStill mood="sleepy" size={120} />
      </div>
    </NMascotOnEdge>
  );
}
