/*
 * Keeps one preference row per owner, plus a shared row under its own id that serves as the
 * template. A read looks for the owner's row, copies the shared one if there is none, and then
 * checks that the stored provider still suits the owner. An update goes through the same read
 * before and after its write, so the row exists when it is changed and the caller gets the checked
 * result.
 */
import type { TranslationPreference } from '../../../shared/types.ts';
import { aiProfiles } from '../ai-models/ai-profiles.ts';
import { insertIfAbsent, updateRow } from '../engine/conditional-writes.ts';
import type { DatabaseTransaction } from '../engine/database.ts';
import { dbTime, now, SHARED_PREFERENCES, toBoolean } from '../records.ts';

/** How an owner wants messages translated. */
export const translationPreference = { getTranslationPreference, updateTranslationPreference };

interface PreferenceRow {
  auto_translate: number;
  target_language: string;
  provider_id: string | null;
  crm_auto_create: number;
  show_translation_source: unknown;
  updated_at: string;
}

function mapPreference(row: PreferenceRow): TranslationPreference {
  return {
    autoTranslate: toBoolean(row.auto_translate),
    targetLanguage: row.target_language,
    providerId: row.provider_id,
    crmAutoCreate: toBoolean(row.crm_auto_create),
    showTranslationSource: toBoolean(row.show_translation_source),
  };
}

/** An owner starts with what the shared preferences say at that time. */
async function getTranslationPreference(
  handle: DatabaseTransaction,
  owner: string,
): Promise<TranslationPreference> {
  const stored = (await select(handle, owner)) ?? (await copyShared(handle, owner));
  // Reached when the shared row is missing too, since there was then nothing to copy.
  if (!stored) throw new Error('Translation preference is not initialized');
  const preference = mapPreference(stored);
  // The shared row is returned as stored, because the provider check needs an actual owner.
  if (owner === SHARED_PREFERENCES || !preference.providerId) return preference;
  // Only the returned value changes; the row keeps its provider id, so a later read may come out
  // differently.
  return { ...preference, providerId: await ownProvider(handle, owner, preference.providerId) };
}

/** The demo's translator, or a model of somebody else's, gives way to the owner's default model. */
async function ownProvider(handle: DatabaseTransaction, owner: string, id: string): Promise<string | null> {
  const chosen = await aiProfiles.getAiProfile(handle, owner, id);
  // The default model is looked up only for a mock, so another kind of model costs no second
  // lookup.
  const isStandIn = chosen?.kind === 'mock' && (await aiProfiles.defaultAiProviderId(handle, owner)) !== null;
  return chosen && !isStandIn ? id : null;
}

async function copyShared(handle: DatabaseTransaction, owner: string): Promise<PreferenceRow | undefined> {
  const initial = await select(handle, SHARED_PREFERENCES);
  if (initial) {
    // `show_translation_source` is not among the copied fields, so a new owner does not inherit
    // it.
    const { auto_translate, target_language, provider_id, crm_auto_create, updated_at } = initial;
    const row = { auto_translate, target_language, provider_id, crm_auto_create };
    await insertIfAbsent(
      handle,
      'translation_preferences',
      { id: owner, ...row, updated_at: dbTime(updated_at) },
      ['id'],
    );
  }
  // Reads the row back instead of returning the copy, as a call at the same moment may have
  // inserted it first. Undefined if there was no shared row.
  return select(handle, owner);
}

async function select(handle: DatabaseTransaction, id: string): Promise<PreferenceRow | undefined> {
  const { rows } = await handle.query<PreferenceRow>('SELECT * FROM translation_preferences WHERE id = $1', [
    id,
  ]);
  return rows[0];
}

/** Changes the fields that the patch holds. */
async function updateTranslationPreference(
  handle: DatabaseTransaction,
  patch: { [Field in keyof TranslationPreference]?: TranslationPreference[Field] | undefined },
  owner: string,
): Promise<TranslationPreference> {
  // Called for its side effect: it creates a missing row, without which the update would have
  // nothing to change.
  await getTranslationPreference(handle, owner);
  // A field missing from the patch arrives as undefined, while a null `providerId` clears the
  // provider.
  await updateRow(handle, 'translation_preferences', owner, {
    auto_translate: flag(patch.autoTranslate),
    target_language: patch.targetLanguage,
    provider_id: patch.providerId,
    crm_auto_create: flag(patch.crmAutoCreate),
    show_translation_source: patch.showTranslationSource,
    updated_at: dbTime(now()),
  });
  return getTranslationPreference(handle, owner);
}

/**
 * Turns true into 1 and false into 0, but lets undefined through, so that a field missing from the
 * patch is not mistaken for false.
 */
const flag = (value: boolean | undefined) => (value === undefined ? undefined : Number(value));
