import { type AnswerLanguage, languageDisplay } from '../../../shared/translation/languages.ts';
import { useAiDraft } from '../../panels/ai-drafts/ai-draft-context.ts';
import { LanguagePicker } from '../../panels/translation/language-picker.tsx';
import { Button } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';

const own = languageDisplay('zh-CN');

interface ComposerToolbarProps {
  language: AnswerLanguage;
  onLanguage: (language: AnswerLanguage) => void;
  onNewDocument: () => void;
}

/** From which language into which the unsent text is translated, and the ways to a first draft and to a document. */
export function ComposerToolbar({ language, onLanguage, onNewDocument }: ComposerToolbarProps) {
  const { snapshot, isOpen, isPending, generate } = useAiDraft();
  return (
    <div className="row">
      <span className="note">
        {own.label.replace('（简体）', '')} <LatinText text={own.code} /> →
      </span>
      <LanguagePicker label="客户语言" value={language} onChange={onLanguage} />
      <fieldset className="push row" aria-label="术语与快捷草稿">
        <Button size="small" kind="quiet" onClick={onNewDocument}>
          新建单据
        </Button>
        {!isOpen && !snapshot?.result && (
          <Button size="small" kind="quiet" disabled={isPending} onClick={generate}>
            帮我想想
          </Button>
        )}
      </fieldset>
    </div>
  );
}
