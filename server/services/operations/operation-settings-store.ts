import { z } from 'zod';
import {
  type OperationSettings,
  operationSettingsSchema,
} from '../../../shared/operations/operation-settings.ts';
import { OwnerJsonFile } from '../../../tools/files/owner-json-file.ts';

/** An owner's object may hold more than the settings: it stays as it is. */
const entrySchema = z.looseObject({ settings: z.unknown().optional() });

export class OperationSettingsStore {
  readonly #file: OwnerJsonFile<z.infer<typeof entrySchema>>;

  /** Without a path the settings live in memory only. */
  constructor(path: string | undefined) {
    this.#file = new OwnerJsonFile({
      path,
      parse: (value) => entrySchema.parse(value),
      unreadable: '操作策略配置无法读取，请检查配置文件',
    });
  }

  load(): Promise<void> {
    return this.#file.load();
  }

  /**
   * Stored settings that break the rules, perhaps those of a newer version, count as none: the page opens only with an
   * answer, and nobody could save them anew without it.
   */
  settings(owner: string): OperationSettings {
    const { data } = operationSettingsSchema.safeParse(this.#file.read(owner)?.settings);
    return data ?? operationSettingsSchema.parse({});
  }

  async save(owner: string, input: unknown): Promise<OperationSettings> {
    const settings = operationSettingsSchema.parse(input);
    await this.#file.change(owner, (entry) => ({ ...entry, settings }));
    return settings;
  }
}
