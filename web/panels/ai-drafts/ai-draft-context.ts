import { createContext, useContext } from 'react';
import type { AiDraftSnapshot, DraftPreference } from '../../../shared/ai-drafts/draft.ts';
import type { CaptureNotice } from '../knowledge/capture-notice.tsx';

/** The reply drafts of the open conversation, and what the user can do with them. */
interface AiDraft {
  /** Nothing until it has been read. */
  snapshot: AiDraftSnapshot | undefined;
  /** Here or in another window a draft is being written. */
  isPending: boolean;
  /** The user wanted it to end, and it goes on. */
  hasCancelFailed: boolean;
  isOpen: boolean;
  /** Something is being adopted or saved. */
  isBusy: boolean;
  error: string | undefined;
  captured: CaptureNotice | undefined;
  clearCaptured: () => void;
  toggle: () => void;
  generate: () => void;
  cancel: () => void;
  /** Puts a text of the draft into the composer. */
  adopt: (text: string) => void;
  savePreference: (change: Partial<DraftPreference>) => void;
  /** Begins a new document for the customer; the user picks the products. */
  quote: () => void;
}

export const AiDraftContext = createContext<AiDraft | undefined>(undefined);

export function useAiDraft(): AiDraft {
  const draft = useContext(AiDraftContext);
  if (!draft) throw new Error('AiDraftProvider is required');
  return draft;
}
