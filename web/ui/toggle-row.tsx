import styles from './toggle-row.module.css';

interface ToggleRowProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label: string;
  disabled?: boolean | undefined;
}

export function ToggleRow({ checked, onChange, label, disabled }: ToggleRowProps) {
  return (
    <label className={styles.toggleRow}>
      <span>{label}</span>
      <button
        type="button"
        role="switch"
        aria-checked={checked}
        className={styles.switch}
        disabled={disabled}
        onClick={() => onChange(!checked)}
      />
    </label>
  );
}
