import { runAction } from "../../press.tsx";
import styles from "./switch.module.css";

/** Turns something on and off at once. Without `onChanged` it only shows a state, for a row that is pressed itself. */
export function Switch(props: {
  value: boolean;
  onChanged?: ((value: boolean) => unknown) | null;
  /** Names it to people who can't see it. */
  label?: string;
  enabled?: boolean;
}) {
  const { value, onChanged, label, enabled = true } = props;
  const look = `${styles.switch} ${value ? styles.on : ""} ${enabled ? "" : styles.disabled}`;
  if (!onChanged) return <span className={look} aria-hidden="true" />;
  return (
    <button
      type="button"
      role="switch"
      aria-checked={value}
      aria-label={label}
      className={look}
      disabled={!enabled}
      onClick={() => runAction(() => onChanged(!value))}
    />
  );
}
