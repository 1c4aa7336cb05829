import { onTestFinished, vi } from 'vitest';

/**
 * From here to the end of the test no request runs into its time limit by itself: on a busy machine a short limit would be
 * over before the request has arrived. The function that it gives ends the limits that are running.
 */
export function holdTimeLimits(): () => void {
  const running: AbortController[] = [];
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
    const limit = new AbortController();
    running.push(limit);
    return limit.signal;
  });
  onTestFinished(() => {
    timeout.mockRestore();
  });
  return () => {
    for (const limit of running.splice(0)) limit.abort(new DOMException('The time is up', 'TimeoutError'));
  };
}
