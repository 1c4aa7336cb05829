import type { Message } from '../../../shared/types.ts';
import { TranslationCorrection } from '../../panels/translation/translation-correction.tsx';
import type { AutoTranslation } from '../../panels/translation/use-auto-translation.ts';
import { useModelReadiness } from '../../settings/ai-models/model-readiness.ts';
import { ModelSettingsButton } from '../../settings/ai-models/model-settings-button.tsx';
import { Button, TextButton } from '../../ui/button.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import styles from './translation-block.module.css';

interface TranslationProps {
  message: Message;
  translations: AutoTranslation;
}

/** What stands under the text of a message in the user's own language. */
export function TranslationBlock({ message, translations }: TranslationProps) {
  const { translationProviderId } = useModelReadiness();
  const shown = translations.result(message);
  switch (shown?.status) {
    case 'translated':
      return (
        <div className={styles.translation} data-corrected={shown.translation.editedByUser || undefined}>
          <TranslationCorrection
            key={shown.translation.id}
            translation={shown.translation}
            showSource={translations.showSource}
            onSaved={(corrected) => translations.accept(message, corrected)}
          />
        </div>
      );
    case 'pending':
      return (
        <div className={styles.translation}>
          <StatusLine busy>正在翻译</StatusLine>
        </div>
      );
    case 'failed':
      return (
        <div className={styles.translation}>
          <p role="alert">{shown.error}</p>
          <p className="row">
            {translationProviderId && (
              <TextButton onClick={() => translations.request(message)}>重试</TextButton>
            )}
            <ModelSettingsButton />
          </p>
        </div>
      );
    default:
      return null;
  }
}

export function TranslateButton({ message, translations }: TranslationProps) {
  if (!translations.isWanting(message)) return null;
  return (
    <Button size="small" onClick={() => translations.request(message)}>
      翻译
    </Button>
  );
}
