import { randomUUID } from 'node:crypto';
import { knowledgeRepository } from '../../server/db/knowledge/knowledge-repository.ts';
import type { KnowledgeTerm } from '../../shared/knowledge/knowledge-schema.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';

const data: KnowledgeTerm = {
  kind: 'term',
  term: 'ZQX',
  termZh: '自有词条',
  category: '术语',
  short: '说明',
  detail: '说明',
  related: [],
  source: { author: '', title: '个人编写', url: '' },
};

export async function rows({ database, owner }: AccessWorld): Promise<AccessRow[]> {
  const knowledge = knowledgeRepository(database);
  const { id } = await knowledge.create(owner, { data });
  const captureId = randomUUID();
  const facts = { customer: 'Anna', conversationId: '', runId: '', products: [], quoteNumbers: [] };
  await knowledge.capture(owner, captureId, 'The lead time is 30 days after the deposit.', facts);
  const rows = [{ data }];
  return [
    ['GET', '/knowledge', undefined, 200, 200],
    ['GET', '/knowledge/export', undefined, 200, 200],
    ['POST', '/knowledge', { data }, 201, 201],
    ['POST', '/knowledge/search', { query: 'FOB' }, 200, 200],
    ['POST', '/knowledge/import/preview', { rows }, 200, 200],
    ['POST', '/knowledge/import/confirm', { rows }, 201, 'nothing'],
    ['GET', `/knowledge/${id}`, undefined, 200, 404],
    ['PUT', `/knowledge/${id}`, { data }, 200, 404],
    ['PATCH', `/knowledge/${id}`, { favorite: true }, 200, 404],
    ['GET', `/knowledge/captures/${captureId}`, undefined, 200, 404],
    ['POST', `/knowledge/captures/${captureId}/undo`, {}, 200, 404],
    ['POST', '/knowledge/batch', { ids: [id], action: 'delete' }, 200, 404],
  ];
}
