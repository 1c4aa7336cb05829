import { useQuery } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { RealtimeEvent } from '../../shared/realtime-event.ts';
import { PageActiveContext } from '../ui/page-active.ts';
import { PreservedView } from '../ui/preserved-view.tsx';
import { takeEvent } from './live-events.ts';
import { PageQueries } from './page-queries.tsx';
import { queryClient } from './query-client.ts';
import { refreshCustomerWork } from './refresh.ts';
import { refreshSoon } from './refresh-soon.ts';
import { usePolling } from './use-polling.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  queryClient.clear();
});

/** A list that each of two pages shows, and how often the server was asked for it. */
function lists(answerMs = 0, family: 'contacts' | 'crm-customers' = 'contacts') {
  const asked = { chat: 0, contacts: 0 };
  function List({ name }: { name: keyof typeof asked }) {
    const { data } = useQuery({
      queryKey: [family, name],
      queryFn: async () => {
        const answer = ++asked[name];
        await new Promise((resolve) => setTimeout(resolve, answerMs));
        return answer;
      },
      refetchInterval: usePolling(15_000),
    });
    return <p>{`${name} ${data}`}</p>;
  }
  const pages = (shown: string) =>
    (['chat', 'contacts'] as const).map((name) => (
      <PreservedView key={name} name={name} active={name === shown}>
        <List name={name} />
      </PreservedView>
    ));
  return { asked, pages, List };
}

test('a hidden page asks for nothing, and at once when it is shown again', async () => {
  const { asked, pages } = lists();
  const { rerender, getByText } = await render(pages('chat'));
  await vi.advanceTimersByTimeAsync(100);
  await rerender(pages('contacts'));
  await vi.advanceTimersByTimeAsync(60_000);
  refreshSoon(['contacts']);
  await vi.advanceTimersByTimeAsync(300);
  expect(asked.chat).toBe(1);
  expect(asked.contacts).toBeGreaterThan(4);
  expect(getByText('chat 1').query()).not.toBeNull();

  await rerender(pages('chat'));
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.chat).toBe(2);
});

test('what is first drawn on a hidden page reads when the page is shown', async () => {
  const { asked, List } = lists();
  const page = (isShown: boolean) => (
    <PageActiveContext value={isShown}>
      <PageQueries>
        <List name="chat" />
      </PageQueries>
    </PageActiveContext>
  );
  const { rerender } = await render(page(false));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(asked.chat).toBe(0);
  await rerender(page(true));
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.chat).toBe(1);
});

test('a page goes on asking after the clock was set back', async () => {
  const { asked, pages } = lists();
  const { rerender } = await render(pages('chat'));
  await vi.advanceTimersByTimeAsync(100);
  vi.setSystemTime(Date.now() - 3_600_000);
  await rerender(pages('chat'));
  await vi.advanceTimersByTimeAsync(20_000);
  expect(asked.chat).toBe(2);
});

test('a thousand events within a second ask for a list a few times, and no answer is given up', async () => {
  const { asked, pages } = lists(350);
  const { getByText } = await render(pages('chat'));
  for (let event = 1; event <= 1000; event++) {
    refreshSoon(['contacts']);
    if (event % 20 === 0) await vi.advanceTimersByTimeAsync(20);
  }
  expect(getByText('chat 2').query()).not.toBeNull();
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked.chat).toBeLessThanOrEqual(6);
  expect(getByText(`chat ${asked.chat}`).query()).not.toBeNull();
});

test('what is opened while another list is being read learns of an event, too', async () => {
  const { asked, pages } = lists(350);
  const { rerender } = await render(pages('chat'));
  refreshSoon(['contacts']);
  await vi.advanceTimersByTimeAsync(300);
  await rerender(pages('contacts'));
  refreshSoon(['contacts']);
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked.contacts).toBe(2);
});

test('a list that is read for the first time while something is written is read again', async () => {
  const { asked, pages } = lists(350);
  await render(pages('chat'));
  refreshCustomerWork();
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked.chat).toBe(2);
});

test('a write and the events that tell of it have a list read once, and what comes during that reading once more', async () => {
  const { asked, pages } = lists(100, 'crm-customers');
  const tell = () => takeEvent({ eventType: 'conversation.workflow.updated' } as RealtimeEvent);
  await render(pages('chat'));
  await vi.advanceTimersByTimeAsync(1000);
  refreshCustomerWork();
  tell();
  await vi.advanceTimersByTimeAsync(80);
  expect(asked.chat).toBe(2);
  tell();
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked.chat).toBe(3);

  // The server may tell of a write long before it answers.
  tell();
  await vi.advanceTimersByTimeAsync(100);
  refreshCustomerWork();
  await vi.advanceTimersByTimeAsync(1000);
  expect(asked.chat).toBe(4);
});

test('a list that never comes holds up nobody who has written something', async () => {
  const { pages } = lists(3_600_000);
  await render(pages('chat'));
  const goOn = vi.fn();
  refreshCustomerWork().then(goOn);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(goOn).toHaveBeenCalled();
});
