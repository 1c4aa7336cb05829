import { Search, X } from 'lucide-react';
import { type ComponentProps, createContext, type ReactNode, useContext, useId } from 'react';
import { IconButton } from './button.tsx';
import styles from './field.module.css';
import { useRefusal } from './refused-control.ts';
import { type Typed, useTypedControl } from './typed-control.ts';

/** What a `Field` tells the control inside it, so that label, hint and error belong to it. */
interface FieldControl {
  id?: string;
  'aria-describedby'?: string | undefined;
  'aria-invalid'?: boolean | undefined;
}

const FieldContext = createContext<FieldControl>({});

export function useFieldControl(): FieldControl {
  return useContext(FieldContext);
}

/** Fields beside each other, as many as fit. */
export function Fields({ size, children }: { size?: 'wide'; children: ReactNode }) {
  return (
    <div className={styles.fields} data-size={size}>
      {children}
    </div>
  );
}

interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  span?: 'two' | 'all';
  /** One control: `Input`, `TextArea`, `Select` or `AmountInput`. */
  children: ReactNode;
}

export function Field({ label, hint, error, span, children }: FieldProps) {
  const id = useId();
  const noteId = `${id}note`;
  const { refusal, handlers } = useRefusal();
  const problem = error || refusal;
  const note = problem || hint;
  const control: FieldControl = {
    id,
    'aria-describedby': note ? noteId : undefined,
    'aria-invalid': problem ? true : undefined,
  };
  return (
    <div className={styles.field} data-span={span} {...handlers}>
      <label className={styles.label} htmlFor={id}>
        {label}
      </label>
      <FieldContext value={control}>{children}</FieldContext>
      {note && (
        <span id={noteId} className={problem ? styles.error : styles.hint}>
          {note}
        </span>
      )}
    </div>
  );
}

/** Several tick boxes or choices under one label. */
export function FieldGroup({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <fieldset className={styles.field}>
      <legend className={styles.label}>{label}</legend>
      {children}
    </fieldset>
  );
}

type TypedProps<Tag extends 'input' | 'textarea', Control> = Typed<Control> &
  Omit<ComponentProps<Tag>, 'className' | keyof Typed<Control>>;

export function Input(props: TypedProps<'input', HTMLInputElement>) {
  // A field of one line leaves out the breaks of a text, and would join its words.
  const value = props.value?.replace(/\s*[\r\n]\s*/g, ' ');
  const control = useTypedControl({ ...props, value });
  // React would write the value into the attribute, too, at which Firefox forgets the parts of a half-typed date.
  return <input {...useFieldControl()} {...control} value={undefined} className={styles.input} />;
}

export function TextArea(props: TypedProps<'textarea', HTMLTextAreaElement>) {
  return <textarea {...useFieldControl()} {...useTypedControl(props)} className={styles.input} />;
}

interface SearchFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  autoFocus?: boolean;
}

export function SearchField({ label, value, onChange, placeholder, autoFocus }: SearchFieldProps) {
  return (
    <div className={styles.search}>
      <Search />
      <input
        className={styles.searchInput}
        aria-label={label}
        placeholder={placeholder}
        // biome-ignore lint/a11y/noAutofocus: for a window that the user opened to search in.
        autoFocus={autoFocus}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value !== '' && (
        <IconButton label="清空搜索" size="small" onClick={() => onChange('')}>
          <X />
        </IconButton>
      )}
    </div>
  );
}
