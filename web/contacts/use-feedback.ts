import { useState } from 'react';

/** What a page says about the last thing that was done on it. */
export interface Feedback {
  success: string;
  error: string;
  /** Something went well; without words it only ends an earlier complaint. */
  succeed: (text?: string) => void;
  fail: (error: { message: string }) => void;
  close: (kind: 'success' | 'error') => void;
}

export function useFeedback(): Feedback {
  const [texts, setTexts] = useState({ success: '', error: '' });
  return {
    ...texts,
    succeed: (text) => setTexts(({ success }) => ({ success: text ?? success, error: '' })),
    fail: ({ message }) => setTexts(({ success }) => ({ success, error: message })),
    close: (kind) => setTexts((current) => ({ ...current, [kind]: '' })),
  };
}
