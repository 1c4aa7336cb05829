import type { ComponentProps } from 'react';
import { E164_PHONE_PATTERN } from '../../shared/types.ts';
import { Input } from '../ui/field.tsx';

const bareNumber = E164_PHONE_PATTERN.source.slice(1, -1);

/** Takes a whole number only, and lets the browser say so; blanks around it are no mistake. */
export function PhoneInput(props: ComponentProps<typeof Input>) {
  return (
    <Input
      type="tel"
      inputMode="tel"
      required
      pattern={`\\s*${bareNumber}\\s*`}
      title="请填写含国家码的电话号码，如 +8613800138000"
      {...props}
    />
  );
}
