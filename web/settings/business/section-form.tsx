import type { ReactNode, SubmitEvent } from 'react';
import { Button } from '../../ui/button.tsx';
import { Card, CardBody } from '../../ui/card.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { SectionSaveNote } from '../section-save-note.tsx';
import type { SectionFormState } from './use-section-form.ts';

interface SectionFormProps {
  /** The anchor that leads here. */
  id: string;
  title: string;
  /** What the section is called where it says how it stands. */
  label: string;
  form: SectionFormState;
  saveLabel: string;
  savedText: string;
  children: ReactNode;
}

/** A card of the business settings with its own button to save it. */
export function SectionForm({ id, title, label, form, saveLabel, savedText, children }: SectionFormProps) {
  const { ref, dirty, busy, isSaved, refusal } = form;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    form.submit();
  }

  return (
    <Card id={id} title={title} actions={<SectionSaveNote label={label} dirty={dirty} busy={busy} />}>
      <CardBody>
        <form ref={ref} className="stack" noValidate onSubmit={submit}>
          {children}
          {refusal && <AlertLine>{refusal}</AlertLine>}
          <div className="row wrap">
            <Button type="submit" kind={dirty ? 'primary' : undefined} busy={busy} disabled={!dirty}>
              {saveLabel}
            </Button>
            {isSaved && <StatusLine tone="good">{savedText}</StatusLine>}
          </div>
        </form>
      </CardBody>
    </Card>
  );
}
