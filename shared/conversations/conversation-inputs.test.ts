import { describe, expect, test } from 'vitest';
import { workflowPatchSchema } from './conversation-inputs.ts';

describe('a change of the next step', () => {
  test.each([
    [{ stageOverride: null }, true],
    [{ nextAction: `  ${'好'.repeat(1000)}  `, dueAt: '2026-03-10T09:00:00+08:00' }, true],
    [{ nextAction: '好'.repeat(1001) }, false],
    [{ dueAt: '2026-03-10T09:00' }, false],
    [{ stageOverride: '询价' }, false],
    [{ nextActionStatus: 'completed', note: '' }, false],
  ])('is accepted or refused (%#)', (patch, accepted) => {
    expect(workflowPatchSchema.safeParse(patch).success).toBe(accepted);
  });

  test('has to change something', () => {
    expect(workflowPatchSchema.safeParse({}).error?.issues[0]?.message).toBe('请提供要修改的内容');
  });
});
