import type { ComponentProps } from 'react';
import {
  fromLocalDateTime,
  fromShanghaiDateTime,
  toLocalDateTime,
  toShanghaiDateTime,
} from '../format/time-fields.ts';
import { Input } from './field.tsx';

interface TimeInputProps extends Omit<ComponentProps<typeof Input>, 'type' | 'value' | 'onChange'> {
  /** An instant; `null` is a field left empty. */
  value: string | null;
  onChange: (value: string | null) => void;
  /** The field means the time in China, wherever this computer stands. */
  inShanghai?: boolean;
}

/** A date with its time. */
export function TimeInput({ value, onChange, inShanghai = false, ...rest }: TimeInputProps) {
  const read = inShanghai ? fromShanghaiDateTime : fromLocalDateTime;
  const write = inShanghai ? toShanghaiDateTime : toLocalDateTime;
  return (
    <Input
      {...rest}
      type="datetime-local"
      value={value ? write(value) : ''}
      onChange={({ target }) => onChange(read(target.value))}
    />
  );
}
