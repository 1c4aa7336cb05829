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
  const { preview, error, language, isOriginalChosen, take, chooseOriginal } = translation;
  if (error) {
    return (
      <div className="spread">
        <AlertLine>{error}</AlertLine>
        <ModelSettingsButton />
      </div>
    );
  }
  if (preview === undefined) return null;
  const { label } = languageDisplay(language);
  return (
    <section className={styles.choice} aria-label={`译文预览 · ${label}`}>
      <div role="status">
        <p className="note">译文预览 · {label}</p>
        <p className={styles.preview} dir="auto">
          {preview}
        </p>
      </div>
      <div className="row wrap">
        <Button
          ref={takeLostFocus}
          kind="primary"
          size="small"
          onClick={() => {
            take();
            onChosen();
          }}
        >
          使用{label}译文
        </Button>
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
        <span className="note">请先选择使用译文或发送原文，再按 Enter 发送。</span>
      </div>
    </section>
  );
}

/** The button that asked for the translation was locked meanwhile, which took the focus from it. */
function takeLostFocus(button: HTMLElement | null): void {
  if (document.activeElement === document.body) button?.focus({ preventScroll: true });
}
