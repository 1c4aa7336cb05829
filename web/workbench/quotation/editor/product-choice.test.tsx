import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../../../ui/tokens.css';
import '../../../ui/ground.css';
import type { DocumentProduct } from '../../../../shared/documents/document-types.ts';
import { ProductChoice } from './product-choice.tsx';

test('of many products those chosen and a few others stand above the terms, the rest when asked for', async () => {
  const products = Array.from({ length: 30 }, (_, index) => {
    const product = { id: `${index}`, model: `P-${index}`, name: '保温瓶', specifications: '', unit: '件' };
    return product as DocumentProduct;
  });
  const chosen = [{ productId: '29', qty: 100 }];
  await render(
    <div style={{ height: 400, overflowY: 'auto' }}>
      <ProductChoice products={products} error={undefined} chosen={chosen} change={() => {}} />
    </div>,
  );
  await expect.element(page.getByLabelText('P-29 报价数量')).toHaveValue('100');
  await expect.element(page.getByLabelText('选择 P-4')).toBeInTheDocument();
  await expect.element(page.getByLabelText('选择 P-5')).not.toBeInTheDocument();
  await page.getByRole('button', { name: '显示全部产品' }).click();
  await expect.element(page.getByLabelText('选择 P-5')).toBeInTheDocument();
});
