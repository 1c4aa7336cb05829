import { createHash } from 'node:crypto';
import type { ReceptionJob } from '../../../shared/reception/reception-records.ts';

/** The message that brought a job about names it, so that no event makes two. */
export const jobIdOf = ({ id }: { id: string }) => `live-${id}`;

/** Names the one message that a job may send. One that was called off is never sent, and the next has a name of its own. */
export const clientMessageIdOf = ({ id, calledOff }: Pick<ReceptionJob, 'id' | 'calledOff'>) =>
  `reception-${id}${calledOff ? `.${calledOff}` : ''}`;

/** What was interrupted has not failed: the next run counts in its place. */
export const withoutRun = ({ attempt = 1 }: ReceptionJob) => ({ attempt: Math.max(0, attempt - 1) });

export const waitsSince = ({ waitingSince, createdAt }: ReceptionJob) =>
  Date.parse(waitingSince ?? createdAt);

/** What a person confirms: these words and this picture, on these grounds. */
export function reviewHash({ reply, contextHash, commercial, media, sources }: ReceptionJob): string {
  const confirmed = {
    reply,
    contextHash,
    commercial: commercial ?? [],
    media: media ?? null,
    sources: sources ?? [],
  };
  return createHash('sha256').update(JSON.stringify(confirmed)).digest('hex');
}
