import styles from './note-list.module.css';

/** What is new in a version, point by point. */
export function NoteList({ notes }: { notes: readonly string[] }) {
  return (
    <ul className={styles.notes}>
      {notes.map((note) => (
        <li key={note}>{note}</li>
      ))}
    </ul>
  );
}
