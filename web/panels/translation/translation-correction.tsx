import { useMutation } from '@tanstack/react-query';
import { type KeyboardEvent, type SubmitEvent, useState } from 'react';
import type { Translation } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { overLatest, type TypedText } from '../../editing/merge-changes.ts';
import { Button } from '../../ui/button.tsx';
import { TextArea } from '../../ui/field.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './translation-correction.module.css';

/** By the translation's id. A message that is scrolled out of sight is taken off the page, and its editor with it. */
const unsavedTexts = new Map<string, TypedText>();

interface TranslationCorrectionProps {
  /** Neither pending nor failed. */
  translation: Translation;
  showSource: boolean;
  onSaved: (translation: Translation) => void;
}

/** A translation under its message; a click lets the user correct it. */
export function TranslationCorrection({ translation, showSource, onSaved }: TranslationCorrectionProps) {
  const { id, messageId, editedByUser } = translation;
  const translatedText = translation.translatedText ?? '';
  const [typed, setTyped] = useState(() => unsavedTexts.get(id));
  const [wasOpen, setWasOpen] = useState(false);
  const save = useMutation({
    async mutationFn({ text, before }: TypedText) {
      const latest = { translatedText };
      // Who saves again after that was told of the change, and means it.
      type({ text, before: translatedText });
      const { whole } = overLatest({ translatedText: text.trim() }, { translatedText: before }, latest);
      return apiClient.editTranslation(messageId, id, whole);
    },
    onSuccess(saved) {
      onSaved(saved);
      close();
    },
  });

  function type(text: TypedText) {
    unsavedTexts.set(id, text);
    setTyped(text);
  }

  function close() {
    unsavedTexts.delete(id);
    setTyped(undefined);
    setWasOpen(true);
  }

  if (!typed) {
    return (
      <button
        type="button"
        ref={wasOpen ? takeFocus : undefined}
        className={styles.text}
        title={`${editedByUser ? '人工校对过' : '机器翻译'}，点击校对译文`}
        onClick={() => {
          save.reset();
          type({ text: translatedText, before: translatedText });
        }}
      >
        <LatinText text={translatedText} />
        {showSource && <span className="note"> {editedByUser ? '人工校对' : '机器翻译'}</span>}
      </button>
    );
  }

  const { before } = typed;
  // Until the user types, it is as others have corrected it.
  const text = typed.text === before ? translatedText : typed.text;
  const isSavable = text.trim() !== '' && !save.isPending;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (isSavable) save.mutate({ text, before });
  }

  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    if (!save.isPending) close();
  }

  return (
    <form className={styles.editor} onSubmit={submit}>
      <TextArea
        // Not for one that comes back into sight.
        autoFocus={text === translatedText}
        aria-label="校对译文"
        maxLength={20_000}
        disabled={save.isPending}
        value={text}
        onChange={({ target }) => type({ text: target.value, before })}
        onKeyDown={closeOnEscape}
      />
      <div className="row">
        <Button type="submit" kind="primary" size="small" busy={save.isPending} disabled={!isSavable}>
          {save.isPending ? '正在保存…' : '保存校对'}
        </Button>
        <Button size="small" disabled={save.isPending} onClick={close}>
          取消
        </Button>
      </div>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
    </form>
  );
}

/** The editor that had it has closed. */
function takeFocus(button: HTMLElement | null): void {
  button?.focus({ preventScroll: true });
}
