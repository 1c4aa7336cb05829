import type { MutationKey, QueryKey } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { z } from 'zod';
import { queryClient } from '../../api/query-client.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { useRecordForm } from '../../editing/use-record-form.ts';
import { fieldWords } from '../../format/field-words.ts';
import { leadTo } from '../../ui/lead-to.ts';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';

interface SectionFormNeeds<Typed extends object, Section extends Typed, Settings> {
  /** As they were read under the key; the answer to a save takes their place. */
  settings: Settings;
  queryKey: QueryKey;
  sectionOf: (settings: Settings) => Typed;
  schema: z.ZodType<Section>;
  /** As they are stored now: another window may have saved some. */
  read: () => Promise<Settings>;
  /** `latest` is what was read right before. */
  save: (section: Merged<Section>, latest: Settings) => Promise<Settings>;
  /** Has read again what else the section decides. */
  refresh?: () => Promise<void>;
  /** What is left out of the check: blank lines, for one. */
  prepare?: (typed: Typed) => Typed;
  /** What the user is asked about before it is lost. */
  subject?: string;
  /** By which others see that it saves. */
  mutationKey?: MutationKey;
}

/** A section of the settings that is typed, checked and saved on its own. */
export function useSectionForm<Section extends Typed, Settings, Typed extends object = Section>({
  settings,
  queryKey,
  sectionOf,
  schema,
  prepare = (typed) => typed,
  subject = '业务资料',
  ...needs
}: SectionFormNeeds<Typed, Section, Settings>) {
  const form = useRecordForm<Section, Settings, Typed>({
    ...needs,
    stored: settings,
    fieldsOf: sectionOf,
    show: (saved) => queryClient.setQueryData<Settings>(queryKey, saved),
  });
  const fields = useRef<HTMLFormElement>(null);
  const [fault, setFault] = useState<{ field: string; words: string }>();
  const { data, dirty, busy, isSaved, error } = form;
  useUnsavedChangesGuard(dirty, busy, subject, () => {
    form.giveUp();
    setFault(undefined);
  });

  return {
    ref: fields,
    data,
    dirty,
    busy,
    isSaved,
    refusal: fault ? `请检查当前分区：${fault.words}` : error?.message,
    /** What is wrong with the field of this name: its path in the section. */
    errorOf: (field: string) => (fault?.field === field ? fault.words : undefined),
    edit(changes: Partial<Typed>) {
      setFault(undefined);
      form.edit(changes);
    },
    /** Saves what was typed, with changes that a button makes by itself. */
    submit(changes: Partial<Typed> = {}) {
      if (busy) return;
      const typed = prepare({ ...data, ...changes });
      const { data: section, error: refusal } = schema.safeParse(typed, { error: fieldWords });
      const [issue] = refusal?.issues ?? [];
      const place = issue && fieldAt(fields.current, issue.path);
      setFault(issue && { field: place?.getAttribute('name') ?? '', words: issue.message });
      if (section) form.submit(section);
      else leadTo(place);
    },
  };
}

/** The field of the path, the one that holds it among other lines, or the first of those that are wrong together. */
function fieldAt(form: HTMLFormElement | null, path: PropertyKey[]): Element | null | undefined {
  const name = path.join('.');
  if (!name) return null;
  return form?.querySelector(`[name="${name}"], [name^="${name}."]`) ?? fieldAt(form, path.slice(0, -1));
}

export type SectionFormState = Pick<
  ReturnType<typeof useSectionForm>,
  'ref' | 'dirty' | 'busy' | 'isSaved' | 'refusal' | 'submit'
>;
