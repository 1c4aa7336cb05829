/*
 * Checks that a form ends up with one record for each thing the user meant, even when the server
 * does the work and its answer gets lost. Each `openForm` has its own store and its own
 * `NewRecord`, and the saves of a test build on one another. `line` decides what goes wrong next,
 * and `lanes` shows what is really stored.
 */
import { expect, test } from 'vitest';
import { ApiError } from '../api/request.ts';
import { allNew } from './merge-changes.ts';
import { NewRecord } from './new-record.ts';

interface Lane {
  port: string;
  rate: number;
  days: number;
}
type Stored = Lane & { id: string };

/**
 * `NewRecord` remembers what it sent only if the error leaves the outcome open, as this one does.
 */
const lost = () => new ApiError('未能确认操作结果', { code: 'NETWORK_UNAVAILABLE' });
const first = { port: 'Santos', rate: 3000, days: 7 };

/** A form over a server that does what it is asked. The answers to the next writes are lost. */
function openForm() {
  const stored = new Map<string, Stored>();
  const line = { lost: 0, lostCorrections: 0, refusal: '' };
  const record = new NewRecord<Lane>('port');
  const save = (lane: Lane) =>
    record.save<Stored>(lane, {
      async create({ requestId: id, ...given }) {
        if (line.refusal) throw new ApiError(line.refusal, { status: 422 });
        // A repeated request id makes no second record, and content that comes with it later is
        // not written.
        if (!stored.has(id)) stored.set(id, { ...given, id });
        // The record is stored by now; only the answer is missing.
        if (line.lost-- > 0) throw lost();
        return stored.get(id) as Stored;
      },
      async correct({ id }, over) {
        const { id: _, ...current } = stored.get(id) as Stored;
        // `over` may throw on a collision, and then the store is left as it was.
        stored.set(id, { ...over(current), id });
        if (line.lostCorrections-- > 0) throw lost();
        return stored.get(id) as Stored;
      },
    });
  return {
    line,
    save,
    lanes: () => Array.from(stored.values(), ({ id: _, ...lane }) => lane),
    /** By another window. */
    change(fields: Partial<Lane>) {
      for (const [id, lane] of stored) stored.set(id, { ...lane, ...allNew(fields) });
    },
  };
}

test('what is corrected after lost answers stays one record, and the next one is another', async () => {
  const { line, save, lanes } = openForm();
  line.lost = 2;
  await expect(save(first)).rejects.toThrow();
  // Sends the first content again before correcting it. That answer is lost too, so the new rate
  // is not written yet.
  await expect(save({ ...first, rate: 3100 })).rejects.toThrow();
  await save({ ...first, rate: 3100 });
  expect(lanes()).toEqual([{ ...first, rate: 3100 }]);

  const hamburg = { ...first, port: 'Hamburg' };
  await save(hamburg);
  line.lost = 1;
  await expect(save({ ...first, port: 'Callao' })).rejects.toThrow();
  // Port and rate both differ from Callao's: one name among two changed fields means the next
  // lane. A new port alone would have corrected Callao.
  await save({ ...first, port: 'Lima', rate: 2000 });
  expect(lanes().map(({ port }) => port)).toEqual(['Santos', 'Hamburg', 'Callao', 'Lima']);
});

test('a correction whose own answer got lost can be taken back', async () => {
  const { line, save, lanes } = openForm();
  line.lost = 1;
  await expect(save(first)).rejects.toThrow();
  line.lostCorrections = 1;
  await expect(save({ ...first, days: 9 })).rejects.toThrow();
  expect(lanes()).toEqual([{ ...first, days: 9 }]);
  // Two contents are unanswered by now, 7 days and 9. The store matches the second, so going back
  // to 7 is an ordinary edit of it.
  await save(first);
  expect(lanes()).toEqual([first]);
});

test('nothing is written over what another window has changed meanwhile, unless its user was told', async () => {
  const { line, save, lanes, change } = openForm();
  line.lost = 1;
  await expect(save(first)).rejects.toThrow();
  change({ days: 30 });
  await save({ ...first, rate: 3100 });
  expect(lanes()).toEqual([{ ...first, rate: 3100, days: 30 }]);

  const other = openForm();
  other.line.lost = 1;
  await expect(other.save(first)).rejects.toThrow();
  other.change({ rate: 2900 });
  // The rate was 3000 when sent, is 2900 in the store and 3100 in the form, so it collides. The
  // 2900 is remembered, and the same save passes the next time.
  await expect(other.save({ ...first, rate: 3100 })).rejects.toThrow('已在另一处修改');
  expect(other.lanes()).toEqual([{ ...first, rate: 2900 }]);
  await other.save({ ...first, rate: 3100 });
  expect(other.lanes()).toEqual([{ ...first, rate: 3100 }]);
});

test('what was refused was never made', async () => {
  const { line, save, lanes } = openForm();
  line.refusal = '价格过大';
  await expect(save(first)).rejects.toThrow('价格过大');
  line.refusal = '';
  // The refusal dropped the first content, so this is a plain creation and no correction.
  await save({ ...first, rate: 1 });
  expect(lanes()).toEqual([{ ...first, rate: 1 }]);
});
