import type { Page } from 'playwright';
import { afterAll, beforeEach } from 'vitest';
import { startModelServer } from '../stand-ins/model-server.ts';
import { storedChats } from './stored-chats.ts';
import { openWorkbench } from './workbench.ts';

// The workbench of somebody who reads through a model.

export const models = await startModelServer();
beforeEach(() => models.reset());
afterAll(() => models.close());

type Workbench = Awaited<ReturnType<typeof openWorkbench>>;

export const field = (page: Page) => page.getByRole('textbox', { name: '消息输入框' });
export const message = (page: Page, text: string) => page.getByRole('article').filter({ hasText: text });

export async function openChat(page: Page, name: string) {
  await page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('region', { name: `${name} 的聊天` }).waitFor();
}

export async function receive({ runtime }: Pick<Workbench, 'runtime'>, name: string, body: string) {
  const chats = await storedChats(runtime.repository);
  const chat = chats.find(({ contactName }) => contactName === name);
  if (!chat) throw new Error(`Nobody is called ${name}`);
  const { accountId, contactPhone: phone } = chat;
  await runtime.demo.simulateInbound({ accountId, displayName: name, phone, body });
}

/** The owner of the demo reads through the model server, whatever was set up before. */
export async function openTranslating(prepare?: (page: Page) => Promise<unknown>) {
  const workbench = await openWorkbench();
  const page = await workbench.open('', prepare);
  await page.evaluate(async (baseUrl) => {
    const ask = (method: string, path: string, body: object) =>
      fetch(`/quendral/api/v1${path}`, {
        method,
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(body),
      });
    await ask('PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: true });
    await ask('POST', '/ai/providers', { name: 'Ours', baseUrl, apiKey: 'key', model: 'm-1' });
    await ask('PUT', '/translation/preferences', { autoTranslate: true });
  }, models.url);
  await page.reload();
  return { ...workbench, page };
}
