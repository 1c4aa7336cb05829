import type { OmittedRecords } from '../../shared/data-safety/data-bridge.ts';

/** What the job `merge` answers with. */
export interface MergeResult {
  importedConversations: number;
  newAccounts: number;
  omitted: OmittedRecords;
}

/**
 * Checks a copied data root, its database or its settings, gives its attachments their time anew, or brings it all that
 * another copy has more, or only how far its documents are numbered; in a process of its own.
 */
export type DatabaseJob = (
  action: 'validate' | 'settings' | 'attachments' | 'merge' | 'numbers',
  target: string,
  source?: string,
) => Promise<unknown>;

/** What the operations on one data root have in common. */
export interface DataContext {
  dataRoot: string;
  /** That of the services. */
  environment: NodeJS.ProcessEnv;
  /** Of this program, as three numbers. */
  version: string;
  database: DatabaseJob | undefined;
  /** The percentage goes from 0 to 100; 0 tells of a failure. */
  progress: (percent: number, message: string) => void;
  log: (line: string) => void;
  now: () => Date;
}
