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

  /** Fails on stored settings that break the rules, until they are saved anew. */
  settings(owner: string): OperationSettings {
    return operationSettingsSchema.parse(this.#file.read(owner)?.settings ?? {});
  }

  async save(owner: string, input: unknown): Promise<OperationSettings> {
    const settings = operationSettingsSchema.parse(input);
    await this.#file.change(owner, (entry) => ({ ...entry, settings }));
    return settings;
  }
}
