import { randomUUID } from 'node:crypto';
import { emptyProduct } from '../../shared/products/product.ts';
import type { AccessRow, AccessWorld } from '../builders/access-world.ts';
import { draftInput, draftLine } from '../builders/quotation-draft.ts';

export async function rows({ ask, workbench, owner, conversation }: AccessWorld): Promise<AccessRow[]> {
  const pump = await workbench.createProduct(owner, {
    ...emptyProduct,
    model: 'A-1',
    name: '水泵',
    exwPrice: 8,
  });
  const draft = draftInput({ conversationId: conversation.id, lines: [draftLine(pump.id)] });
  const drafts = '/workbench/quotation-drafts';
  const { body } = await ask('POST', drafts, draft);
  const calculation = { qty: 100, currency: 'CNY', incoterm: 'EXW' };
  const { body: quote } = await ask('POST', `/workbench/products/${pump.id}/quote-calculation`, calculation);
  const { unitPrice } = quote.tiers.target;
  const confirmation = { priceConfirmed: true, suggestedPrice: unitPrice, quotedPrice: unitPrice };
  const lines = [{ productId: pump.id, qty: 100, calculation, confirmation }];
  const documents = '/workbench/documents';
  const order = { conversationId: conversation.id, currency: 'CNY', lines };
  const { body: document } = await ask('POST', `${documents}/from-products`, order);
  return [
    ['POST', `${documents}/from-products`, order, 201, 404],
    ['POST', `${documents}/${document.id}/pricing-review`, { payload: document.payload }, 200, 404],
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
