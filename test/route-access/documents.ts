import { randomUUID } from 'node:crypto';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { buildDocumentCustomer, buildDocumentLine, buildDocumentPayload } from '../builders/documents.ts';

export async function rows({ database, conversation, documentToday }: AccessWorld): Promise<AccessRow[]> {
  const { documents, owner, create } = await buildDocumentCustomer(database, conversation);
  const lines = [buildDocumentLine({ productId: randomUUID() })];
  const payload = buildDocumentPayload({ validUntil: documentToday(), lines });
  const quotation = await create('QUOTATION', payload);
  const [invoice, withdrawn, sent, doubtful] = await Promise.all(
    [1, 2, 3, 4].map(() => create('PI', payload)),
  );
  for (const { id } of [sent, doubtful].flatMap((document) => document ?? [])) {
    await documents.claimSend(owner, id, documentToday());
  }
  await documents.sent(owner, sent?.id ?? '', randomUUID());
  await documents.uncertain(owner, doubtful?.id ?? '');
  const all = '/workbench/documents';
  const one = `${all}/${quotation.id}`;
  const note = '手机上核对过，没有这份文件';
  return [
    ['GET', all, undefined, 200, 'nothing'],
    ['GET', `${all}?view=list`, undefined, 200, 'nothing'],
    ['GET', `${all}/due`, undefined, 200, 200],
    ['GET', `${all}/defaults`, undefined, 200, 200],
    ['PUT', `${all}/defaults`, { language: 'zh' }, 200, 200],
    ['PATCH', `${all}/defaults`, { changes: { language: 'en' }, expected: { language: 'zh' } }, 200, 200],
    ['GET', `${all}/products`, undefined, 200, 'nothing'],
    ['GET', `${all}/buyer?conversationId=${conversation.id}`, undefined, 200, 404],
    ['GET', one, undefined, 200, 404],
    ['GET', `${one}/versions`, undefined, 200, 404],
    ['GET', `${one}/outdated`, undefined, 200, 404],
    ['GET', `${one}/quotation-input`, undefined, 200, 404],
    ['GET', `${one}/pdf`, undefined, 200, 404],
    ['GET', `${one}/xlsx`, undefined, 200, 404],
    ['POST', `${one}/convert-preview`, { type: 'PI' }, 200, 404],
    ['POST', `${one}/convert`, { type: 'PI' }, 201, 404],
    ['POST', `${one}/revise`, { payload }, 201, 404],
    ['POST', `${one}/readdress`, undefined, 201, 404],
    ['POST', `${one}/copy`, undefined, 201, 404],
    ['POST', `${one}/renew`, {}, 201, 404],
    ['POST', `${all}/${withdrawn?.id}/void`, undefined, 200, 404],
    ['POST', `${all}/${sent?.id}/send`, { confirmed: true }, 200, 404],
    ['POST', `${all}/${doubtful?.id}/verify-not-sent`, { confirmed: true, note }, 200, 404],
    ['DELETE', `${all}/${invoice?.id}`, undefined, 200, 404],
    ['POST', `${all}/${invoice?.id}/restore`, undefined, 200, 404],
  ];
}
