import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useUnsavedChangesGuard } from '../ui/use-unsaved-changes-guard.ts';
import { type ClientRoute, parseRoute } from './client-route.ts';
import { useAppNavigation } from './use-app-navigation.ts';

const start = location.href;
const chat = parseRoute(new URL('http://quorvel.example/'));
const contacts: ClientRoute = { ...chat, page: 'contacts' };
const appearance: ClientRoute = { ...chat, page: 'settings', settingsSection: 'appearance' };

let navigation: ReturnType<typeof useAppNavigation>;

function Page({ dirty }: { dirty: boolean }) {
  navigation = useAppNavigation();
  useUnsavedChangesGuard(dirty, false, '客户资料');
  return <p>{navigation.route.page}</p>;
}

const view = () => new URL(location.href).searchParams.get('view');
const shown = () => `${navigation.route.page} ${view()}`;

beforeEach(() => history.pushState(null, '', start));
afterEach(() => vi.restoreAllMocks());

test('the back button asks before it leaves unsaved changes, and stays where it was if it may not', async () => {
  const confirm = vi.spyOn(window, 'confirm').mockReturnValue(false);
  const { rerender } = await render(<Page dirty={false} />);
  navigation.navigate(contacts);
  navigation.navigate(appearance);
  await rerender(<Page dirty={true} />);

  history.back();
  await expect.poll(() => confirm).toHaveBeenCalledTimes(1);
  await expect.poll(view).toBe('appearance');
  expect(shown()).toBe('settings appearance');
  expect(navigation.navigate(chat)).toBe(false);
  expect(navigation.navigate(appearance)).toBe(true);
  expect(confirm).toHaveBeenCalledTimes(2);

  confirm.mockReturnValue(true);
  history.back();
  await expect.poll(shown).toBe('contacts contacts');
  await rerender(<Page dirty={false} />);
  history.back();
  await expect.poll(shown).toBe('chat null');
  history.go(2);
  await expect.poll(shown).toBe('settings appearance');
});

test('a link is a step like any other, and its address may say more than the route', async () => {
  history.replaceState(null, '', '?accountId=b&conversationId=c');
  await render(<Page dirty={false} />);
  const heard = vi.fn();
  window.addEventListener('popstate', heard, { once: true });
  navigation.follow('?view=network&accountId=a');
  await expect.poll(shown).toBe('settings access');
  expect(location.search).toBe('?accountId=a&conversationId=c&view=access');
  expect(location.hash).toBe('#network');
  expect(heard).toHaveBeenCalled();
  history.back();
  await expect.poll(shown).toBe('chat null');
});
