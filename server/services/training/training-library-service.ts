/*
 * Keeps each owner's library of reply entries and turns what a training profile learnt into
 * candidates for it. Both ways of adding entries reduce the texts to a fingerprint, look that up
 * and store only what is new. They share one task chain per owner, so lookup and write belong
 * together. Reads, removals, decisions on candidates and hit counts go straight to the store.
 * Selecting entries for a message and rendering the export are left to helper modules.
 */
import { createHash, randomUUID } from 'node:crypto';
import { DomainError } from '../../../shared/domain-error.ts';
import type { TrainingLibraryInput, TrainingLibraryKind } from '../../../shared/training/training-library.ts';
import { TaskChains } from '../../../tools/task-chains.ts';
import type { BoundStore } from '../../db/bind-stores.ts';
import type { Repository } from '../../db/repository.ts';
import type { knowledgeSubscriptions } from '../../db/training/knowledge-subscriptions.ts';
import type { TrainingLibraryEntry, trainingLibrary } from '../../db/training/training-library.ts';
import type { trainingProfiles } from '../../db/training/training-profiles.ts';
import { cleanProfileSample } from './sample-cleaning.ts';
import { renderLibraryMarkdown } from './training-library-markdown.ts';
import { resolveLibrary, type TrainingLibraryResolution } from './training-library-resolution.ts';

/**
 * Upper limit of ids in one store call: 1,200 distinct ids go out as 500, 500 and 200.
 */
const HITS_AT_ONCE = 500;

/**
 * The picks name just the store methods used here, so a caller can pass a small substitute. The
 * clock returns milliseconds, as the Date constructor expects.
 */
interface LibraryNeeds {
  repository: Pick<Repository, 'getAccount'>;
  library: BoundStore<typeof trainingLibrary> & BoundStore<typeof knowledgeSubscriptions>;
  profiles: Pick<BoundStore<typeof trainingProfiles>, 'getTrainingProfile'>;
  now: () => number;
}

/**
 * Taken from the store method's second parameter, so the filter follows that signature without
 * being declared twice.
 */
type LibraryFilter = Parameters<LibraryNeeds['library']['listTrainingLibraryEntries']>[1];

/** The questions, wordings, rules and forbidden phrases that automatic replies go by. */
export class TrainingLibraryService {
  readonly #needs: LibraryNeeds;
  /** What is new is looked up first: two writers at once would both find it missing. */
  readonly #writes = new TaskChains();

  constructor(needs: LibraryNeeds) {
    this.#needs = needs;
  }

  list(owner: string, filter: LibraryFilter = {}): Promise<TrainingLibraryEntry[]> {
    return this.#needs.library.listTrainingLibraryEntries(owner, filter);
  }

  /**
   * An unknown id ends in a 404 instead of undefined. An edit in #save relies on this: it stops
   * there and doesn't create an entry under the given id.
   */
  async get(owner: string, id: string): Promise<TrainingLibraryEntry> {
    const entry = await this.#needs.library.getTrainingLibraryEntry(owner, id);
    return entry ?? refuseEntry();
  }

  /** The same content is stored once. `created` is false for an edit, and for content that stands already. */
  save(
    owner: string,
    input: TrainingLibraryInput,
    id?: string,
  ): Promise<{ entry: TrainingLibraryEntry; created: boolean }> {
    // The import uses the same key, so a save and an import for one owner wait for each other.
    // Calling #save directly would bypass that.
    return this.#writes.run(owner, () => this.#save(owner, input, id));
  }

  async #save(owner: string, input: TrainingLibraryInput, id: string | undefined) {
    const { library, repository } = this.#needs;
    const accountId = input.accountId ?? null;
    // Null means that the entry belongs to no single account, so there is nothing to look up. The
    // check precedes every write, and a refusal leaves the library as it was.
    if (accountId && !(await repository.getAccount(owner, accountId))) {
      throw new DomainError('ACCOUNT_NOT_FOUND', 404, 'Channel account not found');
    }
    const { kind, question = '', answer, kbId = '' } = input;
    // Account, tags and languages stay out of the fingerprint. The same texts sent for another
    // account therefore count as content that exists already.
    const fingerprint = fingerprintOf(kind, question, answer);
    const edited = id === undefined ? null : await this.get(owner, id);
    // An edit skips this lookup. With unchanged texts it could find itself and return early, and
    // its new tags or priority would never be written.
    const twin = edited ? null : await library.findTrainingLibraryByFingerprint(owner, fingerprint);
    if (twin) {
      // Only the knowledge base may change on the existing entry; the other input fields are not
      // applied. After an assignment the entry is read again, because the twin was fetched before
      // it.
      const joined = await library.assignTrainingLibraryEntryKb(owner, twin.id, kbId);
      return { entry: joined ? await this.get(owner, twin.id) : twin, created: false };
    }
    // On an edit, account, tags, languages and priority come from the input alone: leaving out the
    // priority turns a stored 20 into 100. The enabled flag and the source texts keep their stored
    // value when left out, while status, source, verified and hit count can't be changed through
    // this path.
    const entry = await library.saveTrainingLibraryEntry({
      id: edited?.id ?? randomUUID(),
      ownerUserId: owner,
      accountId,
      kind,
      question,
      answer,
      fingerprint,
      tags: input.tags ?? [],
      languages: input.languages ?? [],
      priority: input.priority ?? 100,
      enabled: input.enabled ?? edited?.enabled ?? true,
      status: edited?.status ?? 'active',
      source: edited?.source ?? 'manual',
      verified: edited?.verified ?? true,
      hitCount: edited?.hitCount ?? 0,
      // A knowledge base never takes an entry over from another.
      kbId: edited?.kbId || kbId,
      sourceTitle: input.sourceTitle ?? edited?.sourceTitle ?? '',
      sourceAnchor: input.sourceAnchor ?? edited?.sourceAnchor ?? '',
      sourceNote: input.sourceNote ?? edited?.sourceNote ?? '',
    });
    return { entry, created: edited === null };
  }

  async remove(owner: string, id: string): Promise<void> {
    // A falsy result from the store gives the same 404 as reading an unknown entry.
    if (!(await this.#needs.library.deleteTrainingLibraryEntry(owner, id))) refuseEntry();
  }

  async reviewCandidates(
    owner: string,
    ids: readonly string[],
    action: 'confirm' | 'drop',
  ): Promise<{ changed: number; status: TrainingLibraryEntry['status'] }> {
    // One action decides both values passed to the store: confirm gives 'active' with true, drop
    // gives 'archived' with false. Dropping changes the status and deletes nothing.
    const isConfirmed = action === 'confirm';
    const status = isConfirmed ? 'active' : 'archived';
    const changed = await this.#needs.library.setTrainingLibraryStatus(owner, ids, status, isConfirmed);
    return { changed, status };
  }

  /** Offers what a profile learnt as candidates. No reply uses one before a person has confirmed it. */
  importFromProfile(owner: string, profileId: string) {
    return this.#writes.run(owner, () => this.#importFromProfile(owner, profileId));
  }

  async #importFromProfile(owner: string, profileId: string) {
    const { library, profiles } = this.#needs;
    const profile = await profiles.getTrainingProfile(owner, profileId);
    if (!profile) throw new DomainError('TRAINING_PROFILE_NOT_FOUND', 404, 'Training profile not found');
    // Guardrails have no customer question, so they become policies with an empty one. Examples
    // come first, and the returned candidate ids keep that order.
    const samples: [TrainingLibraryKind, string, string][] = [
      ...profile.examples.map(
        ({ inbound, reply }) => ['qa', inbound, reply] as [TrainingLibraryKind, string, string],
      ),
      ...profile.guardrails.map((rule) => ['policy', '', rule] as [TrainingLibraryKind, string, string]),
    ];
    const candidateIds: string[] = [];
    for (const [kind, rawQuestion, rawAnswer] of samples) {
      const sample = cleanProfileSample(kind, rawQuestion, rawAnswer);
      // Taken from the cleaned texts, so samples that differ only in what cleaning removes share a
      // fingerprint. A rejected sample is undefined and passes through to the check below.
      const fingerprint = sample && fingerprintOf(kind, sample.question, sample.answer);
      // Every save is awaited before the next lookup, so a text repeated within the profile is
      // looked up after its first copy was stored. Running the samples in parallel would lose
      // that.
      if (!fingerprint || (await library.findTrainingLibraryByFingerprint(owner, fingerprint))) continue;
      const { id } = await library.saveTrainingLibraryEntry({
        id: randomUUID(),
        ownerUserId: owner,
        accountId: profile.accountId,
        kind,
        ...sample,
        fingerprint,
        languages: profile.languages,
        priority: 100,
        enabled: false,
        status: 'candidate',
        source: 'profile',
        verified: false,
        hitCount: 0,
      });
      candidateIds.push(id);
    }
    const { length: total } = samples;
    // Skipped covers both rejected samples and those already in the library: 10 samples with 4
    // stored give 6.
    return { created: candidateIds.length, skipped: total - candidateIds.length, total, candidateIds };
  }

  /** What a reply to this message may use. */
  resolve(owner: string, message: string, accountId: string | null): Promise<TrainingLibraryResolution> {
    return resolveLibrary(this.#needs.library, owner, message, accountId);
  }

  async exportMarkdown(owner: string): Promise<string> {
    return renderLibraryMarkdown(await this.list(owner), new Date(this.#needs.now()).toISOString());
  }

  /** Counts entries that were handed to a reply, and once more when the reply was sent. */
  async recordHits(ids: readonly string[], options: { adopted?: boolean } = {}): Promise<void> {
    // An id repeated within one call counts once, and empty ids are dropped. With nothing left,
    // the loop makes no store call.
    const used = [...new Set(ids.filter(Boolean))];
    for (let start = 0; start < used.length; start += HITS_AT_ONCE) {
      await this.#needs.library.bumpTrainingLibraryHits(used.slice(start, start + HITS_AT_ONCE), options);
    }
  }
}

function refuseEntry(): never {
  throw new DomainError('TRAINING_LIBRARY_ENTRY_NOT_FOUND', 404, 'Training library entry not found');
}

/** The same for texts that differ in case and blanks only. */
export function fingerprintOf(kind: TrainingLibraryKind, question: string, answer: string): string {
  // "  Price\n LIST? " becomes "price list?". Only the fingerprint uses this form; the entry keeps
  // its text as given.
  const plain = [question, answer].map((text) => text.replace(/\s+/g, ' ').trim().toLowerCase());
  // The kind is hashed too, so one text may stand both as an answer and as a policy. The separator
  // keeps "ab" + "c" apart from "a" + "bc". Changing any step here means that stored fingerprints
  // no longer match equal content.
  return createHash('sha256')
    .update([kind, ...plain].join('\0'))
    .digest('hex')
    .slice(0, 32);
}
