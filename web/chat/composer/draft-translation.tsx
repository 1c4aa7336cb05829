import { languageDisplay } from '../../../shared/translation/languages.ts';
import { ModelSettingsButton } from '../../settings/ai-models/model-settings-button.tsx';
import { Button } from '../../ui/button.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './composer.module.css';
import type { DraftTranslation } from './use-draft-translation.ts';

interface DraftTranslationPreviewProps {
  translation: DraftTranslation;
  /** The user goes on in the text field. */
  onChosen: () => void;
}

/** The unsent text as the customer would read it, and the choice of what goes out. */
export function DraftTranslationPreview({ translation, onChosen }: DraftTranslationPreviewProps) {
  const { preview, error, language, isChoice, isOriginalChosen, translate, take, chooseOriginal } =
    translation;
  if (!isChoice) return null;
  const { label } = languageDisplay(language);
  const isMissing = preview === undefined;
  return (
    <section className={styles.choice} aria-label={isMissing ? `没有${label}译文` : `译文预览 · ${label}`}>
      {error ? (
        <div className="spread">
          <AlertLine>{error}</AlertLine>
          <ModelSettingsButton />
        </div>
      ) : (
        <div role="status">
          <p className="note">{isMissing ? `还没有译成${label}` : `译文预览 · ${label}`}</p>
          {!isMissing && (
            <p className={styles.preview} dir="auto">
              {preview}
            </p>
          )}
        </div>
      )}
      <div className="row wrap">
        {isMissing ? (
          <Button ref={takeLostFocus} key="translate" size="small" onClick={translate}>
            {error ? '重新翻译' : `翻译成${label}`}
          </Button>
        ) : (
          <Button
            ref={takeLostFocus}
            key="take"
            kind="primary"
            size="small"
            onClick={() => {
              take();
              onChosen();
            }}
          >
            使用{label}译文
          </Button>
        )}
        <Button
          size="small"
          aria-pressed={isOriginalChosen}
          onClick={() => {
            chooseOriginal();
            onChosen();
          }}
        >
          {isOriginalChosen ? '已选择原文' : '使用原文发送'}
        </Button>
        <span className="note">
          {isMissing
            ? '请先重新翻译，或选择发送原文，再按 Enter 发送。'
            : '请先选择使用译文或发送原文，再按 Enter 发送。'}
        </span>
      </div>
    </section>
  );
}

/** The button that asked for the translation was locked meanwhile, which took the focus from it. */
function takeLostFocus(button: HTMLElement | null): void {
  if (document.activeElement === document.body) button?.focus({ preventScroll: true });
}
