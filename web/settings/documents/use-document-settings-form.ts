import { useIsMutating } from '@tanstack/react-query';
import {
  type DocumentSettings,
  documentDefaultsSchema,
} from '../../../shared/documents/document-defaults.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { refreshDocuments } from '../../api/refresh.ts';
import { useSectionForm } from '../business/use-section-form.ts';

/** As they are typed: the number of days may be missing. */
type TypedSettings = Omit<DocumentSettings, 'validityDays'> & { validityDays: number | null };

const mutationKey = ['document-defaults-save'];

/**
 * Some of the document defaults in a form. Only what was changed is written, and refused if others changed it. The forms
 * share a field: one saves after the other.
 */
export function useDocumentSettingsForm(
  settings: DocumentSettings,
  prepare: (typed: TypedSettings) => TypedSettings = (typed) => typed,
) {
  const isSaving = useIsMutating({ mutationKey }) > 0;
  const form = useSectionForm<DocumentSettings, DocumentSettings, TypedSettings>({
    settings,
    mutationKey,
    queryKey: queryKeys.documentDefaults,
    sectionOf: (stored) => stored,
    schema: documentDefaultsSchema,
    read: apiClient.documentDefaults,
    save: apiClient.saveDocumentDefaults,
    refresh: refreshDocuments,
    prepare,
  });
  return { ...form, isReady: !isSaving, submit: () => isSaving || form.submit() };
}
