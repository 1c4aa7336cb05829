import { isCutOff, isOutcomeUnknown, RepeatableRequest } from '../api/repeatable-request.ts';
import { ChangedElsewhere, type Merged, overLatest, same } from './merge-changes.ts';

interface Making<Content, Made> {
  /** The same request again gives the record as it stands. */
  create: (named: Content & { requestId: string }) => Promise<Made>;
  /**
   * `over` lays what was typed over what the record says by now; `first` is what it was made of. Whoever gives nothing back
   * has a new one made.
   */
  correct: (
    made: Made,
    over: (current: Content) => Merged<Content>,
    first: Content,
  ) => Promise<Made | undefined>;
}

/**
 * What a form makes, once however often an answer is lost. The record may stand there by then: what was corrected since is
 * an edit of it, as in any other form, and no second record beside the wrong one.
 */
export class NewRecord<Content extends object> {
  readonly #request = new RepeatableRequest();
  readonly #names: readonly (keyof Content)[];
  /** What was written without an answer, and the record may say. The first has its name. */
  #unanswered: Content[] = [];

  /**
   * `names` are what the records of a list are told apart by: where both the name and the rest are others, the user has
   * seen the first one in the list, and goes on with the next.
   */
  constructor(...names: (keyof Content)[]) {
    this.#names = names;
  }

  async save<Made>(content: Content, { create, correct }: Making<Content, Made>): Promise<Made> {
    const [first] = this.#unanswered;
    const isRepeated = this.#unanswered.length === 1 && same(content, first);
    try {
      if (first && !isRepeated && !this.#isNext(content, first)) {
        const made = await create(this.#request.named(first)).catch(unlessCutOff);
        const corrected = made && (await correct(made, (current) => this.#over(content, current), first));
        if (corrected) return this.#settled(corrected);
      }
      this.#unanswered = [content];
      return this.#settled(await create(this.#request.named(content)));
    } catch (error) {
      if (!isOutcomeUnknown(error) && !(error instanceof ChangedElsewhere)) this.#unanswered.pop();
      throw error;
    }
  }

  /** What is typed from here on is another record. */
  forget(): void {
    this.#request.forget();
    this.#unanswered = [];
  }

  #settled<Made>(made: Made): Made {
    this.forget();
    return made;
  }

  #isNext(content: Content, first: Content): boolean {
    const changed = fieldsOf(content).filter((field) => !same(content[field], first[field]));
    const names = changed.filter((field) => this.#names.includes(field));
    return names.length > 0 && names.length < changed.length;
  }

  #over(content: Content, current: Content): Merged<Content> {
    const fields = fieldsOf(content).map((field) => [field, current[field]]);
    const stored: Content = Object.fromEntries(fields);
    const known = this.#unanswered.find((one) => same(one, stored)) ?? this.#unanswered[0] ?? stored;
    try {
      const { whole } = overLatest(content, known, stored);
      this.#unanswered.push(whole);
      return whole;
    } catch (error) {
      // Who saves again after that was told of the change, and means it.
      if (error instanceof ChangedElsewhere) this.#unanswered.push(stored);
      throw error;
    }
  }
}

const fieldsOf = Object.keys as <Content extends object>(content: Content) => (keyof Content)[];

/** Refused, it was never made. What the server itself fails at must not keep the correction back. */
function unlessCutOff(error: unknown): undefined {
  if (isCutOff(error)) throw error;
}
