import { expect, test } from 'vitest';
import { addMessages } from '../builders/crowd.ts';
import { field, message, models, openChat, openTranslating } from '../builders/translating-workbench.ts';

test('only what stays in sight is translated, however fast the user scrolls and moves between chats', async () => {
  const { page, runtime } = await openTranslating((fresh) => fresh.clock.install());
  for (const name of ['Carmen Ruiz', 'Oliver Bennett']) await addMessages(runtime, name, 1000);
  await page.goto(new URL('?view=contacts', page.url()).href);
  await page.getByRole('button', { name: 'Carmen Ruiz', exact: true }).waitFor();
  await page.clock.pauseAt(Date.now() + 300_000);
  models.reset();
  const asked = () => models.calls().map(({ userText }) => userText.split('\n\n')[1]);

  for (const name of ['Oliver Bennett', 'Carmen Ruiz']) {
    await openChat(page, name);
    await message(page, `${name} 1000`).waitFor();
    await page.clock.runFor(200);
  }
  expect(asked()).toEqual([]);
  await page.clock.runFor(300);
  await message(page, '[译] Carmen Ruiz 1000').waitFor();
  await expect.poll(() => page.getByText('正在翻译').count()).toBe(0);
  expect(asked().length).toBeLessThan(15);
  expect(asked().filter((text) => !text?.startsWith('Carmen'))).toEqual([]);

  models.reset();
  await page.mouse.move(800, 300);
  for (let step = 0; step < 40; step++) {
    await page.mouse.wheel(0, -2000);
    await page.clock.runFor(50);
  }
  await message(page, 'Carmen Ruiz 1').first().waitFor();
  expect(asked()).toEqual([]);
  const drawn = (await page.getByRole('article').allTextContents()).join();
  await page.clock.runFor(300);
  await page.getByText('[译]').first().waitFor();
  await expect.poll(() => page.getByText('正在翻译').count()).toBe(0);
  expect(asked().length).toBeLessThan(15);
  expect(asked().filter((text) => !drawn.includes(text ?? ''))).toEqual([]);
});

test('a model service that hangs keeps the user from nothing', async () => {
  const { page, runtime } = await openTranslating();
  models.always({ hang: true });
  // Every chat that is opened asks for what is in sight, and a browser has few connections.
  for (const name of ['Oliver Bennett', 'Carmen Ruiz', 'Oliver Bennett', 'Carmen Ruiz']) {
    await addMessages(runtime, name, 20);
    await openChat(page, name);
    await models.nextCall({ textIncludes: name });
    await models.nextCall({ textIncludes: name });
  }
  await field(page).fill('Still here');
  await field(page).press('Enter');
  await page.getByLabel('已发送消息正文').getByText('Still here').waitFor();
});

test('a request that had not left the page when the user went elsewhere is made again', async () => {
  const { page, runtime } = await openTranslating();
  const account = (await runtime.repository.accountsOfAllOwners()).find(({ name }) => name === '欧洲销售');
  const sofia = { accountId: account?.id ?? '', displayName: 'Sofia', phone: '+351210550147' };
  await runtime.demo.simulateInbound({ ...sofia, body: '你好' });
  await addMessages(runtime, 'Sofia', 1);
  let isLeaving = true;
  await page.route('**/messages/*/translations', (route) => (isLeaving ? undefined : route.continue()));
  await openChat(page, 'Sofia');
  await page.getByText('正在翻译').waitFor();
  await page.getByRole('button', { name: '设置' }).click();
  isLeaving = false;
  await page.getByRole('button', { name: '会话', exact: true }).click();
  await message(page, '[译] Sofia 1').waitFor();
});
