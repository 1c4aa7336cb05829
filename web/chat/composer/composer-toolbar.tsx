import { languageDisplay } from '../../../shared/translation/languages.ts';
import { LanguagePicker } from '../../panels/translation/language-picker.tsx';
import { LatinText } from '../../ui/latin-text.tsx';

const own = languageDisplay('zh-CN');

interface ComposerToolbarProps {
  language: string;
  onLanguage: (language: string) => void;
}

/** From which language into which the unsent text is translated. */
export function ComposerToolbar({ language, onLanguage }: ComposerToolbarProps) {
  return (
    <div className="row">
      <span className="note">
        {own.label.replace('（简体）', '')} <LatinText text={own.code} /> →
      </span>
      <LanguagePicker label="客户语言" value={language} onChange={onLanguage} />
    </div>
  );
}
