import type { Request, Response } from 'express';
import type { Database } from '../db/engine/database.ts';
import { ownerOf } from './owner.ts';

const MOST_KNOWN = 200;

/**
 * Pages ask for a list of thousands again and again while nothing happens. Whoever still has the last answer keeps it, and
 * nothing is read, as long as nobody has written anything.
 */
export class UnchangedAnswers {
  #commits = 0;
  /** What was given to whom, and after how many commits its reading began. */
  readonly #given = new Map<string, { tag: string; commits: number }>();

  /** Others may write to a database server, and tell nobody: there each answer is read. */
  constructor(database: Pick<Database, 'kind' | 'onCommit'>) {
    if (database.kind !== 'embedded') this.#commits = Number.NaN;
    database.onCommit?.(() => {
      this.#commits++;
    });
  }

  /** `read` may ask the database alone. */
  async answer(request: Request, response: Response, read: () => Promise<unknown>): Promise<void> {
    const key = JSON.stringify([ownerOf(request), request.originalUrl]);
    const given = this.#given.get(key);
    if (given?.commits === this.#commits && request.get('if-none-match') === given.tag) {
      response.status(304).set('etag', given.tag).end();
      return;
    }
    const commits = this.#commits;
    response.json(await read());
    if (this.#given.size >= MOST_KNOWN) this.#given.clear();
    this.#given.set(key, { tag: response.get('etag') ?? '', commits });
  }
}
