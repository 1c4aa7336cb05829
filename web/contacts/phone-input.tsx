import type { ComponentProps } from 'react';
import { Input } from '../ui/field.tsx';

/** What `typedPhone` reads: a whole number, with the signs that cards and address books put between and around its digits. */
const wholeNumber = String.raw`[\s\p{Cf}]*\+(?:[\s\p{Cf}\(\)（）.·\/\p{Pd}]*\d){4,9}(?:[\s\p{Cf}\(\)（）.·\p{Pd}]*\d){4,7}[\s\p{Cf}]*`;

/** Takes a whole number only, and lets the browser say so. */
export function PhoneInput(props: ComponentProps<typeof Input>) {
  return (
    <Input
      type="tel"
      inputMode="tel"
      required
      pattern={wholeNumber}
      title="请填写含国家码的电话号码，如 +8613800138000"
      {...props}
    />
  );
}
