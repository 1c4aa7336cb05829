import { type AnswerLanguage, languageDisplay, languages } from '../../../shared/translation/languages.ts';
import { ListPicker } from '../../ui/list-picker.tsx';

interface LanguagePickerProps {
  label: string;
  value: string;
  onChange: (language: AnswerLanguage) => void;
  disabled?: boolean;
}

export function LanguagePicker({ value, ...rest }: LanguagePickerProps) {
  return <ListPicker current={languageDisplay(value)} options={languages} {...rest} />;
}
