import type { ThemePreference, WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import type { Database } from '../engine/database.ts';
import { getSettings, saveAppearance } from './settings-sections.ts';

/** What belongs to an owner's business rather than to a conversation. */
export class WorkbenchRepository {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  getSettings(owner: string): Promise<WorkbenchSettings> {
    return getSettings(this.#database, owner);
  }

  saveAppearance(owner: string, theme: ThemePreference): Promise<WorkbenchSettings> {
    return saveAppearance(this.#database, owner, theme);
  }
}
