import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { productImageId } from '../../../shared/products/product-media.ts';
import { queries } from '../../api/query-table.ts';
import { Button } from '../../ui/button.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { DeleteSaleTiers } from './delete-sale-tiers.tsx';
import {
  ChoiceField,
  currencyOptions,
  LinesField,
  LongTextField,
  NumberField,
  TextField,
} from './product-fields.tsx';
import { typedSpecs, writtenLines } from './product-form.ts';
import { type ProductField, productStatusLabels, profitModeLabels } from './product-labels.ts';
import { ProductMainImage } from './product-main-image.tsx';
import { ProductTiers } from './product-tiers.tsx';
import { useProductFields } from './use-product-form.ts';

/** All that can wait until it is needed, each part with what it holds. */
export function ProductSections() {
  const { productId, form, edit, problemOf } = useProductFields();
  const { data: sale, isLoading } = useQuery(queries.quantityPricing(productId));
  const { category, status, images, videos, docs, prohibited, qtyTiers, costCurrency } = form;
  const isKept = (address: string) => productImageId(address) !== '';
  return (
    <div>
      <ProductFold
        title="分类与状态"
        summary={`${category.trim() ? '已分类' : '未分类'} / ${productStatusLabels[status]}`}
        fields={['category', 'status', 'hsCode', 'origin', 'default_origin', 'moq']}
      >
        <Fields>
          <TextField name="category" />
          <ChoiceField name="status" options={productStatusLabels} />
          <TextField name="hsCode" />
          <TextField name="origin" />
          <TextField name="default_origin" />
          <TextField name="moq" />
        </Fields>
      </ProductFold>
      <Specifications />
      <ProductFold title="阶梯价" summary={`${qtyTiers.length} 档`} fields={['qtyTiers']}>
        <p className="soft">
          {sale
            ? `销售阶梯 · ${sale.currency}；每档按生成时数量核算。请在报价预览中重新生成；历史成本阶梯保留用于核算。`
            : '历史成本阶梯：数量区间不能重叠；未命中阶梯时采用含税成本。'}
        </p>
        <ProductTiers tiers={qtyTiers} cost={form.exwPrice} isSale={Boolean(sale) || isLoading} edit={edit} />
        {sale && productId && <DeleteSaleTiers productId={productId} />}
        {problemOf('qtyTiers') && <p className="text-bad">{problemOf('qtyTiers')}</p>}
      </ProductFold>
      <Packing />
      <ProductFold
        title="附件"
        summary={`${writtenLines([...images, ...videos, ...docs]).length} 个文件`}
        fields={['images', 'videos', 'docs']}
      >
        <ProductMainImage images={images} onChange={(next) => edit({ images: next })} />
        <Fields>
          <LinesField
            name="images"
            label="图片"
            hint="每行一个地址"
            lines={images.filter((address) => !isKept(address))}
            onChange={(lines) => edit({ images: [...images.filter(isKept), ...lines] })}
          />
          <LinesField name="videos" label="视频" hint="每行一个地址" />
          <LinesField name="docs" label="资料文件" hint="每行一个地址" />
        </Fields>
      </ProductFold>
      <ProductFold
        title="产品禁答项"
        summary={`${writtenLines(prohibited).length} 条`}
        fields={['prohibited']}
      >
        <LinesField name="prohibited" label="禁答项（一行一项）" />
      </ProductFold>
      <OwnCosts />
      <ProductFold
        title="高级核算参数"
        summary={`成本币种 ${costCurrency}`}
        fields={[
          'costCurrency',
          'bankFee',
          'unloadingCost',
          'importDutyRate',
          'profitMode',
          'profitRate',
          'minProfitRate',
        ]}
      >
        <Fields>
          <ChoiceField name="costCurrency" options={currencyOptions} />
          <NumberField name="bankFee" unit={costCurrency} />
          <NumberField name="unloadingCost" unit={costCurrency} />
          <NumberField name="importDutyRate" unit="%" />
          <ChoiceField name="profitMode" options={profitModeLabels} />
          <NumberField name="profitRate" unit="%" />
          <NumberField name="minProfitRate" unit="%" />
        </Fields>
        <p className="note">三档报价使用业务资料中的利润档位；历史字段继续保留。</p>
      </ProductFold>
    </div>
  );
}

interface ProductFoldProps {
  title: string;
  summary: string;
  /** What stands inside: the head tells when some of it is wrong. */
  fields: ProductField[];
  children: ReactNode;
}

function ProductFold({ title, summary, fields, children }: ProductFoldProps) {
  const { problemOf } = useProductFields();
  const isFaulty = fields.some(problemOf);
  return (
    <Fold title={title} summary={isFaulty ? <span className="text-bad">有未完成字段</span> : summary}>
      {children}
    </Fold>
  );
}

function Specifications() {
  const { form, edit } = useProductFields();
  const { specifications, sellingPoints } = form;
  const specs = Object.keys(typedSpecs(form) ?? {}).length + (specifications.trim() ? 1 : 0);
  return (
    <ProductFold
      title="规格与卖点"
      summary={`规格 ${specs} 项 · 卖点 ${writtenLines(sellingPoints).length} 条`}
      fields={['specs', 'specifications', 'sellingPoints', 'leadTime', 'certifications', 'fobValidUntil']}
    >
      <Fields>
        <LongTextField name="specifications" rows={5} />
        <LongTextField name="specs" label="规格键值（JSON）" />
        <TextField name="leadTime" />
        <TextField name="certifications" />
        <TextField name="fobValidUntil" type="date" />
      </Fields>
      <Fields size="wide">
        {sellingPoints.map((point, index) => (
          <Field key={index} label={`卖点 ${index + 1}`}>
            <Input
              name="sellingPoints"
              maxLength={500}
              value={point}
              onChange={(event) =>
                edit({
                  sellingPoints: sellingPoints.with(index, event.target.value) as typeof sellingPoints,
                })
              }
            />
          </Field>
        ))}
      </Fields>
    </ProductFold>
  );
}

function Packing() {
  const { unit, cartonQty, cartonSize } = useProductFields().form;
  const isKnown = cartonSize !== '' || Boolean(cartonQty);
  return (
    <ProductFold
      title="包装与装柜"
      summary={isKnown ? `${cartonSize || '尺寸未填'} · ${cartonQty || '—'} ${unit}/箱` : '未填写'}
      fields={['cartonQty', 'cartonSize', 'cartonWeight', 'cbm', 'unitsPer20GP', 'unitsPer40HQ', 'packaging']}
    >
      <Fields>
        <NumberField whole name="cartonQty" unit={unit} />
        <TextField name="cartonSize" />
        <NumberField name="cartonWeight" unit="kg" />
        <NumberField name="cbm" unit="m³" />
        <NumberField whole name="unitsPer20GP" unit={unit} />
        <NumberField whole name="unitsPer40HQ" unit={unit} />
        <LongTextField name="packaging" />
      </Fields>
    </ProductFold>
  );
}

const formerBases: Record<string, string> = {
  perOrder: '历史包装成本按每票计费，原口径保留。',
  perContainer: '历史包装成本按每柜计费，原口径保留。',
};

function OwnCosts() {
  const { form, edit } = useProductFields();
  const { packagingCost, insuranceRate, commissionRate, costCurrency, feeBasis } = form;
  const formerBasis = formerBases[feeBasis.packagingCost ?? ''];
  const shown = (value: number | null) => value ?? '—';
  return (
    <ProductFold
      title="成本与费用"
      summary={`包装 ${shown(packagingCost)} · 保险 ${shown(insuranceRate)}% · 佣金 ${shown(commissionRate)}%`}
      fields={['packagingCost', 'insuranceRate', 'commissionRate']}
    >
      <p className="soft">含税成本在上方填写一次。这里只维护产品自身的每件成本与费率。</p>
      <Fields>
        <NumberField
          name="packagingCost"
          label={formerBasis ? '包装成本（历史每票）' : '包装成本（每件）'}
          unit={costCurrency}
        />
        <NumberField name="insuranceRate" unit="%" />
        <NumberField name="commissionRate" unit="%" />
      </Fields>
      {formerBasis && (
        <div className="row wrap">
          <span className="soft">{formerBasis}</span>
          <Button size="small" onClick={() => edit({ feeBasis: { ...feeBasis, packagingCost: 'perUnit' } })}>
            确认将此值改为每件
          </Button>
        </div>
      )}
    </ProductFold>
  );
}
