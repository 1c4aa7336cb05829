import { type MutationKey, type QueryKey, useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import type { z } from 'zod';
import { queryClient } from '../../api/query-client.ts';
import { fieldWords } from '../../format/field-words.ts';
import { leadTo } from '../../ui/lead-to.ts';
import { useUnsavedChangesGuard } from '../../ui/use-unsaved-changes-guard.ts';
import { mergeChanges } from '../merge-changes.ts';
import type { SettingsDraftSubmission } from '../settings-draft.ts';
import { useSettingsDraft } from '../use-settings-draft.ts';

interface SectionFormNeeds<Typed extends object, Section extends Typed, Settings> {
  /** As they were read under the key; the answer to a save takes their place. */
  settings: Settings;
  queryKey: QueryKey;
  /** The same object for the same settings. */
  sectionOf: (settings: Settings) => Typed;
  schema: z.ZodType<Section>;
  /** As they are stored now: another window may have saved some. */
  read: () => Promise<Settings>;
  /** `latest` is what was read right before. */
  save: (section: Section, latest: Settings) => Promise<Settings>;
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
  read,
  save,
  refresh = async () => {},
  prepare = (typed) => typed,
  subject = '业务资料',
  mutationKey = [],
}: SectionFormNeeds<Typed, Section, Settings>) {
  const draft = useSettingsDraft<Typed>(sectionOf(settings));
  const fields = useRef<HTMLFormElement>(null);
  const [fault, setFault] = useState<{ field: string; words: string }>();

  const saving = useMutation({
    mutationKey,
    async mutationFn({
      section,
      submission,
    }: {
      section: Section;
      submission: SettingsDraftSubmission<Typed>;
    }) {
      const latest = await read();
      const { value, collides } = mergeChanges<Typed>(section, submission.expected, sectionOf(latest));
      if (!collides) return save(value as Section, latest);
      queryClient.setQueryData<Settings>(queryKey, latest);
      // Who saves again after that was told of the change, and means it.
      draft.rebase(sectionOf(latest));
      throw new Error('设置已在另一处修改，本次填写尚未保存；请核对后再保存');
    },
    onSuccess(saved, { submission }) {
      draft.acknowledge(sectionOf(saved), submission);
      queryClient.setQueryData<Settings>(queryKey, saved);
    },
    onError: (_, { submission }) => draft.reject(submission),
    onSettled: refresh,
  });
  const { dirty } = draft;
  const busy = saving.isPending;
  useUnsavedChangesGuard(dirty, busy, subject, () => {
    draft.giveUp();
    setFault(undefined);
    saving.reset();
  });

  return {
    ref: fields,
    data: draft.data,
    dirty,
    busy,
    isSaved: saving.isSuccess,
    refusal: fault ? `请检查当前分区：${fault.words}` : saving.error?.message,
    /** What is wrong with the field of this name: its path in the section. */
    errorOf: (field: string) => (fault?.field === field ? fault.words : undefined),
    edit(changes: Partial<Typed>) {
      setFault(undefined);
      if (!busy) saving.reset();
      draft.setData((typed) => ({ ...typed, ...changes }));
    },
    /** Saves what was typed, with changes that a button makes by itself. */
    submit(changes: Partial<Typed> = {}) {
      if (busy) return;
      const typed = prepare({ ...draft.data, ...changes });
      const { data: section, error } = schema.safeParse(typed, { error: fieldWords });
      const [issue] = error?.issues ?? [];
      const place = issue && fieldAt(fields.current, issue.path);
      setFault(issue && { field: place?.getAttribute('name') ?? '', words: issue.message });
      if (section) saving.mutate({ section, submission: draft.submission(section, true) });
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
