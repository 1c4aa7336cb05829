interface SectionSaveNoteProps {
  label: string;
  dirty: boolean;
  busy: boolean;
}

/** Each section of the business settings is saved on its own: this says which one, and how it stands. */
export function SectionSaveNote({ label, dirty, busy }: SectionSaveNoteProps) {
  const state = busy ? '保存中…' : dirty ? '有未保存修改' : '当前无未保存修改';
  return (
    <p className={dirty ? 'note text-attention' : 'note'} role="status">
      {label} · {state} · 此处保存仅作用于本分区
    </p>
  );
}
