import { DomainError } from '../../../shared/domain-error.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { TrainingProfile, trainingProfiles } from '../../db/training/training-profiles.ts';
import { readDataSet, type TrainingScope } from './training-data-set.ts';
import { type TrainingFormat, trainingExportWriter, trainingFileName } from './training-export.ts';
import { importFingerprint, pushedProfile, type TrainingImport } from './training-push.ts';
import { readMaterial, type TrainingRun, type TrainingRunNeeds, trainedProfile } from './training-run.ts';

interface TrainingNeeds extends TrainingRunNeeds {
  profiles: BoundStore<typeof trainingProfiles>;
  /** Auto-chat stops following a profile that is removed. */
  autoChat: { clearAutoChatProfileReference: (profileId: string) => Promise<unknown> };
}

/** Learns from the owner's chats how they write to customers, and hands the chats out as a file. */
export class TrainingService {
  readonly #needs: TrainingNeeds;
  readonly #pushes = new TaskChains();

  constructor(needs: TrainingNeeds) {
    this.#needs = needs;
  }

  list(owner: string): Promise<TrainingProfile[]> {
    return this.#needs.profiles.listTrainingProfiles(owner);
  }

  async get(owner: string, id: string): Promise<TrainingProfile> {
    const profile = await this.#needs.profiles.getTrainingProfile(owner, id);
    if (!profile) throw new DomainError('TRAINING_PROFILE_NOT_FOUND', 404, '训练档案不存在');
    return profile;
  }

  async remove(owner: string, id: string): Promise<void> {
    await this.get(owner, id);
    await this.#needs.autoChat.clearAutoChatProfileReference(id);
    await this.#needs.profiles.deleteTrainingProfile(owner, id);
  }

  async exportForClient(owner: string, { format, ...scope }: TrainingScope & { format: TrainingFormat }) {
    const time = new Date(this.#needs.now());
    const file = trainingExportWriter(format, time.toISOString());
    const counts = await readDataSet(this.#needs, owner, scope, file.add);
    const fileName = trainingFileName(format, time);
    return { format, fileName, ...counts, sample: file.sample, content: file.content() };
  }

  /** The same name, scope and chats give the profile that stands already. */
  async train(owner: string, input: TrainingRun): Promise<{ profile: TrainingProfile; reused: boolean }> {
    const name = input.name.trim();
    if (!name) throw new DomainError('TRAINING_NAME_REQUIRED', 400, '请给训练档案起一个名字');
    const material = await readMaterial(this.#needs, owner, input);
    const known = (await this.list(owner)).find(
      (profile) =>
        profile.name === name &&
        profile.engine !== 'web-import' &&
        profile.inputFingerprint === material.inputFingerprint,
    );
    if (known) return { profile: known, reused: true };
    const trained = await trainedProfile(this.#needs, owner, name, material);
    return { profile: await this.#needs.profiles.saveTrainingProfile(trained), reused: false };
  }

  /** Answers `updated: false` when the same was pushed before. */
  importFromClient(
    owner: string,
    input: TrainingImport,
  ): Promise<{ profile: TrainingProfile; updated: boolean }> {
    return this.#pushes.run(owner, () => this.#importFromClient(owner, input));
  }

  async #importFromClient(owner: string, input: TrainingImport) {
    const known = (await this.list(owner)).find(
      ({ engine, name }) => engine === 'web-import' && name === input.name,
    );
    if (known && importFingerprint(known) === importFingerprint(input)) {
      return { profile: known, updated: false };
    }
    const pushed = pushedProfile(owner, input, known, new Date(this.#needs.now()).toISOString());
    return { profile: await this.#needs.profiles.saveTrainingProfile(pushed), updated: true };
  }
}
