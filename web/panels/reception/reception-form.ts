import type { BusinessAuthorization } from '../../../shared/reception/business-records.ts';
import type { ReceptionInput } from '../../../shared/reception/settings-schema.ts';

/** A number that was emptied is not 0. */
type WithGaps<Values> = {
  [Name in keyof Values]: Values[Name] extends number ? number | null : Values[Name];
};

export type TypedCommitment = WithGaps<BusinessAuthorization>;

/** The settings of AI reception while they are typed. */
export type TypedReception = WithGaps<Omit<ReceptionInput, 'authorizations'>> & {
  authorizations: TypedCommitment[];
};

/** What each part of the form is handed. */
export interface ReceptionFields {
  data: TypedReception;
  edit: (changes: Partial<TypedReception>) => void;
  /** What is wrong with the field of this name: its path in the settings. */
  errorOf: (name: string) => string | undefined;
}

/** Today where the seller works, as "YYYY-MM-DD". */
export function businessDay(): string {
  return new Date(Date.now() + 8 * 3_600_000).toISOString().slice(0, 10);
}
