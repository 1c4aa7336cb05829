import type { ReactNode, SubmitEvent } from 'react';
import { Button } from '../../ui/button.tsx';
import { Card, CardBody, CardPart } from '../../ui/card.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { SectionSaveNote } from '../section-save-note.tsx';
import type { SectionFormState } from './use-section-form.ts';

interface SectionFormProps {
  /** The anchor that leads here. */
  id: string;
  title: ReactNode;
  /** What the section is called where it says how it stands. */
  label: string;
  form: SectionFormState;
  saveLabel: string;
  savedText: string;
  /** Stands inside a fold or a window, which are cards already. */
  inside?: boolean;
  /** Whether what was typed is complete enough to be saved. */
  isReady?: boolean;
  children: ReactNode;
}

/** A card of the business settings with its own button to save it. */
export function SectionForm({
  id,
  title,
  label,
  form,
  saveLabel,
  savedText,
  inside = false,
  isReady = true,
  children,
}: SectionFormProps) {
  const { ref, dirty, busy, isSaved, refusal } = form;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    // It may stand in a window that was opened from inside another form.
    event.stopPropagation();
    form.submit();
  }

  const head = { id, title, actions: <SectionSaveNote label={label} dirty={dirty} busy={busy} /> };
  const fields = (
    <form ref={ref} className="stack" noValidate onSubmit={submit}>
      {children}
      {refusal && <AlertLine>{refusal}</AlertLine>}
      <div className="row wrap">
        <Button type="submit" kind={dirty ? 'primary' : undefined} busy={busy} disabled={!dirty || !isReady}>
          {saveLabel}
        </Button>
        {isSaved && <StatusLine tone="good">{savedText}</StatusLine>}
      </div>
    </form>
  );
  if (inside) return <CardPart {...head}>{fields}</CardPart>;
  return (
    <Card {...head}>
      <CardBody>{fields}</CardBody>
    </Card>
  );
}
