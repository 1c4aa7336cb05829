import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

export async function rows({ repository, owner, message }: AccessWorld): Promise<AccessRow[]> {
  // Nothing is asked of a private address.
  const newModel = { name: 'Models', baseUrl: 'https://127.0.0.1/v1', apiKey: 'a key', model: 'm-1' };
  const { name: _, ...credentials } = newModel;
  const model = await repository.createAiProfile({ ...newModel, kind: 'openai', ownerUserId: owner });
  return [
    ['GET', '/ai/providers', undefined, 200, 'nothing'],
    ['POST', '/ai/providers', newModel, 201, 201],
    ['POST', '/ai/providers/test', credentials, 422, 422],
    ['POST', '/ai/setup', { ...newModel, receipt: randomUUID() }, 422, 422],
    ['PUT', `/ai/providers/${model.id}`, newModel, 200, 404],
    ['POST', `/ai/providers/${model.id}/test`, undefined, 422, 404],
    ['PUT', '/ai/default-provider', { providerId: model.id }, 200, 404],
    ['GET', '/ai/default-provider', undefined, 200, 200],
    ['GET', '/ai/endpoint-access', undefined, 200, 200],
    ['PUT', '/ai/endpoint-access', { allowPrivateAiEndpoints: false }, 200, 200],
    ['GET', '/translation/preferences', undefined, 200, 200],
    ['PUT', '/translation/preferences', { crmAutoCreate: true }, 200, 200],
    ['POST', '/translation/draft', { text: '你好', targetLanguage: 'zh-CN' }, 200, 200],
    ['POST', `/messages/${message.id}/translations`, undefined, 201, 404],
    ['PATCH', `/messages/${message.id}/translations/1`, { translatedText: '你好' }, 409, 404],
    ['DELETE', `/ai/providers/${model.id}`, undefined, 204, 404],
  ];
}
