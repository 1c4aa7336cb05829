import { type ComponentProps, type ReactNode, useId } from 'react';
import styles from './check.module.css';

interface CheckProps extends Omit<ComponentProps<'input'>, 'className' | 'type'> {
  type?: 'checkbox' | 'radio';
  /** Left out in a table, where `aria-label` names it. */
  children?: ReactNode;
}

/** A tick box, or one of several choices, with its words. */
export function Check({ type = 'checkbox', children, ...rest }: CheckProps) {
  return (
    <label className={styles.check}>
      <input {...rest} type={type} />
      {children && <span>{children}</span>}
    </label>
  );
}

interface ChoicesProps<Value extends string> {
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  disabled?: boolean;
  /** Of the form's field; choices of the same name exclude each other. */
  name?: string;
  size?: 'wide';
  options: { value: Value; label: ReactNode; note: ReactNode; picture?: ReactNode }[];
}

/** One of a few that need explaining. */
export function Choices<Value extends string>({
  label,
  value,
  onChange,
  disabled,
  name,
  size,
  options,
}: ChoicesProps<Value>) {
  const ownName = useId();
  return (
    <div className={styles.choices} data-size={size} role="radiogroup" aria-label={label}>
      {options.map((option) => (
        <label key={option.value} className={styles.choice}>
          <input
            type="radio"
            name={name ?? ownName}
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
          />
          {option.picture}
          <span className="strong">{option.label}</span>
          <span className="note">{option.note}</span>
        </label>
      ))}
    </div>
  );
}
