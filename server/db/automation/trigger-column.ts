import type { DatabaseTransaction } from '../engine/database.ts';

/** The column that says what started a run. MySQL reserves the word "trigger". */
export const triggerColumn = ({ kind }: DatabaseTransaction) =>
  kind === 'mysql' ? 'trigger_type' : 'trigger';
