import type { ProductInput } from '../../../shared/products/product.ts';
import type { Tone } from '../../ui/badge.tsx';

/** How the fields of a product are called, beside the field and in messages. */
export const productFieldLabels = {
  model: '型号',
  name: '品名',
  exwPrice: '含税成本',
  unit: '单位',
  rebate_rate: '出口退税率',
  category: '分类',
  status: '状态',
  hsCode: 'HS Code',
  origin: '原产地',
  default_origin: '默认发货地',
  moq: 'MOQ',
  specifications: '规格说明',
  specs: '规格键值',
  leadTime: '交期',
  certifications: '认证',
  fobValidUntil: '报价有效期',
  sellingPoints: '卖点',
  qtyTiers: '阶梯价',
  cartonQty: '每箱件数',
  cartonSize: '外箱尺寸（cm）',
  cartonWeight: '每箱毛重（kg）',
  cbm: '每箱体积（m³）',
  unitsPer20GP: '20GP 装柜件数',
  unitsPer40HQ: '40HQ 装柜件数',
  packaging: '包装说明',
  images: '图片地址',
  videos: '视频地址',
  docs: '文件地址',
  prohibited: '产品禁答项',
  packagingCost: '包装成本',
  insuranceRate: '保险费率 %',
  commissionRate: '佣金率 %',
  costCurrency: '成本币种',
  bankFee: '银行费',
  unloadingCost: '目的地卸货费',
  importDutyRate: '进口关税率 %',
  profitMode: '历史产品利润模式',
  profitRate: '历史产品利润率 %',
  minProfitRate: '历史产品利润底线 %',
} satisfies Partial<Record<keyof ProductInput, string>>;

export type ProductField = keyof typeof productFieldLabels;

export const productStatusLabels = {
  draft: '草稿',
  active: '在售',
  archived: '已归档',
} satisfies Record<ProductInput['status'], string>;

export const productStatusTones: Partial<Record<ProductInput['status'], Tone>> = { active: 'good' };

export const profitModeLabels = {
  markup: '成本加成',
  margin: '售价毛利',
  none: '不计利润',
} satisfies Record<ProductInput['profitMode'], string>;
