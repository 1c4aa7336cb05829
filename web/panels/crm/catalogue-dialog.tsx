import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import {
  type CatalogueFormat,
  type CatalogueProduct,
  catalogueText,
  pricedTiers,
} from '../../../shared/crm/client-panel.ts';
import type { Conversation } from '../../../shared/types.ts';
import { queries } from '../../api/query-table.ts';
import { outgoingSends } from '../../sending/outgoing-sends.ts';
import { Button } from '../../ui/button.tsx';
import { Check } from '../../ui/check.tsx';
import { Fold } from '../../ui/fold.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { Modal } from '../../ui/modal.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { Select } from '../../ui/select.tsx';
import { ProductThumbnail } from '../../workbench/products/product-thumbnail.tsx';
import styles from './client-panel.module.css';

const MESSAGE_LIMIT = 10_000;

interface CatalogueDialogProps {
  conversation: Conversation;
  onClose: () => void;
}

/** Puts chosen products into the message that is being written. Only the user sends it. */
export function CatalogueDialog({ conversation: { id, accountId }, onClose }: CatalogueDialogProps) {
  const catalogue = useQuery({ ...queries.clientCatalogue(id), retry: false });
  const products = catalogue.data?.products;
  /** Products of one model are chosen together. */
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const [format, setFormat] = useState<CatalogueFormat>('images');
  const chosen = products?.filter(({ model }) => !left.has(model)) ?? [];
  const picturesLeftOut = chosen.reduce((sum, product) => sum + product.picturesLeftOut, 0);
  const text = catalogueText(chosen, format);
  const isTooLong = text.length > MESSAGE_LIMIT;
  const leave = (isLeft: (product: CatalogueProduct) => boolean) =>
    setLeft(new Set(products?.filter(isLeft).map(({ model }) => model)));

  return (
    <Modal
      title="产品目录草稿"
      width="large"
      onClose={onClose}
      status="只填入输入框，由你确认发送。"
      actions={
        <Button
          kind="primary"
          disabled={chosen.length === 0 || isTooLong}
          onClick={() => {
            outgoingSends.outbox(accountId, id).insert(text);
            onClose();
          }}
        >
          插入选中的 {chosen.length} 项
        </Button>
      }
    >
      <p className="note">仅包含已上架产品的图片链接、型号与对外阶梯价；填入后由你确认发送。</p>
      {catalogue.isPending && <StatusLine busy>正在整理目录…</StatusLine>}
      {catalogue.error && (
        <LoadError
          message={catalogue.error.message}
          busy={catalogue.isFetching}
          onRetry={catalogue.refetch}
        />
      )}
      {products && (
        <>
          <div className="row wrap" role="toolbar" aria-label="目录选择">
            <Button size="small" onClick={() => setLeft(new Set())}>
              全选
            </Button>
            <Button size="small" onClick={() => leave(({ model }) => !left.has(model))}>
              反选
            </Button>
            <Button size="small" onClick={() => leave((product) => pricedTiers(product).length === 0)}>
              只选有报价的
            </Button>
            <Select
              form="filter"
              aria-label="目录输出格式"
              value={format}
              onChange={({ target }) => setFormat(target.value as CatalogueFormat)}
            >
              <option value="images">带图</option>
              <option value="prices">纯型号+价格</option>
            </Select>
          </div>
          {format === 'images' && picturesLeftOut > 0 && (
            <p className="note">
              未带 {picturesLeftOut} 张图片：它们不在自己的官网上。官网在“设置 → 业务资料 → 我的身份 →
              产品官网”填写。
            </p>
          )}
          {isTooLong && <AlertLine>选中内容超过单条消息长度，请减少勾选项或切换为纯型号+价格。</AlertLine>}
          <div className={styles.products}>
            {[...Map.groupBy(products, ({ category }) => category.trim() || '未分类')].map(
              ([category, members]) => (
                <Fold
                  key={category}
                  open
                  title={`${category} · ${members.filter(({ model }) => !left.has(model)).length}/${members.length}`}
                >
                  {members.map((product, place) => (
                    <CatalogueRow
                      key={place}
                      product={product}
                      hasPicture={format === 'images'}
                      isChosen={!left.has(product.model)}
                      onChoose={() => leave(({ model }) => (model === product.model) !== left.has(model))}
                    />
                  ))}
                </Fold>
              ),
            )}
          </div>
        </>
      )}
    </Modal>
  );
}

interface CatalogueRowProps {
  product: CatalogueProduct;
  hasPicture: boolean;
  isChosen: boolean;
  onChoose: () => void;
}

function CatalogueRow({ product, hasPicture, isChosen, onChoose }: CatalogueRowProps) {
  const { model, name, images } = product;
  const prices = pricedTiers(product).map(({ quantity, unitPrice }) => `${quantity} · ${unitPrice}`);
  return (
    <div className={styles.product}>
      <Check aria-label={`选择目录产品 ${model}`} checked={isChosen} onChange={onChoose} />
      {hasPicture && <ProductThumbnail address={images[0]} />}
      <div className="grow">
        <p>
          <LatinText text={`${model} · ${name}`} />
        </p>
        <p className="note">
          <LatinText text={prices.join('；') || '未填对外报价'} />
        </p>
      </div>
    </div>
  );
}
