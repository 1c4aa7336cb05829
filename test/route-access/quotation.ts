import { randomUUID } from 'node:crypto';
import { emptyProduct } from '../../shared/products/product.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { draftInput, draftLine } from '../builders/quotation-draft.ts';

export async function rows({ ask, workbench, owner, conversation }: AccessWorld): Promise<AccessRow[]> {
  const pump = await workbench.createProduct(owner, { ...emptyProduct, model: 'A-1', name: '水泵' });
  const draft = draftInput({ conversationId: conversation.id, lines: [draftLine(pump.id)] });
  const drafts = '/workbench/quotation-drafts';
  const { body } = await ask('POST', drafts, draft);
  return [
    ['GET', drafts, undefined, 200, 'nothing'],
    ['GET', `${drafts}?conversationId=${conversation.id}`, undefined, 200, 'nothing'],
    ['POST', drafts, draft, 201, 404],
    ['POST', drafts, draftInput({ lines: [draftLine(pump.id)] }), 201, 404],
    ['GET', `${drafts}/${body.id}`, undefined, 200, 404],
    ['PUT', `${drafts}/${body.id}`, { draft, revision: 1 }, 200, 404],
    ['DELETE', `${drafts}/${body.id}`, undefined, 204, 404],
    ['GET', `${drafts}/${randomUUID()}`, undefined, 404, 404],
  ];
}
