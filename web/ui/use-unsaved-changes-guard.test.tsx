import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { PageActiveContext } from './page-active.ts';
import { beforeNavigationEvent, useUnsavedChangesGuard } from './use-unsaved-changes-guard.ts';

const giveUp = vi.fn();

interface FormProps {
  dirty?: boolean;
  saving?: boolean;
  hidden?: boolean;
}

function Form({ dirty = false, saving = false }: FormProps) {
  useUnsavedChangesGuard(dirty, saving, '客户资料', giveUp);
  return null;
}

afterEach(() => void giveUp.mockClear());

test.each<{ name: string; forms: FormProps[]; answer?: boolean; questions: number; leaves: boolean }>([
  { name: 'nothing changed', forms: [{}], questions: 0, leaves: true },
  {
    name: 'yes answers for all forms',
    forms: [{ dirty: true }, { dirty: true }],
    answer: true,
    questions: 1,
    leaves: true,
  },
  {
    name: 'no is asked once',
    forms: [{ dirty: true }, { dirty: true }],
    answer: false,
    questions: 1,
    leaves: false,
  },
  {
    name: 'what another form keeps here is not given up',
    forms: [{ dirty: true }, { dirty: true, saving: true }],
    answer: true,
    questions: 1,
    leaves: false,
  },
  {
    name: 'a running save is not asked about',
    forms: [{ dirty: true, saving: true }],
    questions: 0,
    leaves: false,
  },
  { name: 'a hidden page lets go', forms: [{ dirty: true, hidden: true }], questions: 0, leaves: true },
])('leaving a form: $name', async ({ forms, answer = false, questions, leaves }) => {
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(answer);
  await render(
    forms.map((form, index) => (
      <PageActiveContext key={index} value={!form.hidden}>
        <Form {...form} />
      </PageActiveContext>
    )),
  );
  const event = new Event(beforeNavigationEvent, { cancelable: true });
  expect(window.dispatchEvent(event)).toBe(leaves);
  expect(confirm).toHaveBeenCalledTimes(questions);
  await Promise.resolve();
  const dirtyForms = forms.filter(({ dirty, hidden }) => dirty && !hidden);
  expect(giveUp).toHaveBeenCalledTimes(leaves ? dirtyForms.length : 0);
});
