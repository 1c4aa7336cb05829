import type { ComponentProps } from 'react';
import { webBasePath } from '../../shared/web-paths.ts';
import styles from './button.module.css';
import spinner from './spinner.module.css';

interface ButtonLook {
  /** At most one primary button stands in a column or bar; danger is the last step of a loss. */
  kind?: 'primary' | 'quiet' | 'plain' | 'danger' | undefined;
  size?: 'small' | 'large' | undefined;
}

interface ButtonProps extends Omit<ComponentProps<'button'>, 'className'>, ButtonLook {
  /** What the button started is still running: it turns, and cannot be pressed again. */
  busy?: boolean | undefined;
}

export function Button({ kind, size, busy = false, disabled, children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={styles.button}
      data-kind={kind}
      data-size={size}
      disabled={busy || disabled}
      aria-busy={busy || undefined}
    >
      {busy && <span className={spinner.spinner} aria-hidden="true" />}
      {children}
    </button>
  );
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'className' | 'aria-label'> {
  label: string;
  size?: 'small' | undefined;
}

/** Only for what everyone knows by its icon: close, more, delete, attach, search and send. */
export function IconButton({ label, size, ...rest }: IconButtonProps) {
  return (
    <button
      type="button"
      title={label}
      {...rest}
      className={styles.iconButton}
      data-size={size}
      aria-label={label}
    />
  );
}

/** A button that stands in running text. */
export function TextButton(props: Omit<ComponentProps<'button'>, 'className'>) {
  return <button type="button" {...props} className={styles.link} />;
}

interface LinkProps extends Omit<ComponentProps<'a'>, 'className'>, ButtonLook {
  href: string;
  form?: 'text' | 'button' | undefined;
}

/** Screens use `AppLink` for places inside the program and `ExternalLink` for all others. */
export function Link({ form = 'text', kind, size, ...rest }: LinkProps) {
  return (
    <a
      {...rest}
      className={form === 'button' ? styles.button : styles.link}
      data-kind={kind}
      data-size={size}
    />
  );
}

/**
 * Leads out of the program, into a window of its own that does not learn where it was opened. The program's own files need
 * an opener: Safari would ask for them as a foreign page does, and be refused. Their headers then part the two windows.
 */
export function ExternalLink(props: LinkProps) {
  const isOwn = props.href.startsWith(webBasePath);
  return <Link {...props} target="_blank" rel={isOwn ? 'opener' : 'noreferrer'} />;
}
