/** The terms of delivery of 2020: what the seller pays for, and where the risk goes over to the buyer. */
export const incoterms = [
  'EXW',
  'FCA',
  'FAS',
  'FOB',
  'CFR',
  'CIF',
  'CPT',
  'CIP',
  'DAP',
  'DPU',
  'DDP',
] as const;
export type Incoterm = (typeof incoterms)[number];

export const feeLabels = {
  exwPrice: 'EXW 基价',
  packagingCost: '包装',
  inlandFreight: '国内运输',
  exportCustoms: '出口报关',
  portCharges: '起运港杂费（不含装船）',
  loadingCost: '装船',
  freightCost: '国际运输',
  insurance: '保险估算',
  destinationCharges: '目的地费用',
  lastMile: '末端配送',
  unloadingCost: '目的地卸货',
  duty: '进口关税估算',
  bankFee: '银行费分摊',
  commission: '佣金',
};
export type Fee = keyof typeof feeLabels;

// Along the way of the goods.
const origin: Fee[] = ['exwPrice', 'packagingCost'];
const toCarrier: Fee[] = [...origin, 'inlandFreight', 'exportCustoms'];
const alongside: Fee[] = [...toCarrier, 'portCharges'];
const aboard: Fee[] = [...alongside, 'loadingCost'];
const delivered: Fee[] = [...aboard, 'freightCost', 'insurance', 'destinationCharges', 'lastMile'];

export const termFees: Record<Incoterm, Fee[]> = {
  EXW: origin,
  FCA: toCarrier,
  FAS: alongside,
  FOB: aboard,
  CFR: [...aboard, 'freightCost'],
  CIF: [...aboard, 'freightCost', 'insurance'],
  CPT: [...toCarrier, 'freightCost'],
  CIP: [...toCarrier, 'freightCost', 'insurance'],
  DAP: delivered,
  DPU: [...delivered, 'unloadingCost'],
  DDP: [...delivered, 'duty'],
};

export const riskNotes: Record<Incoterm, string> = {
  EXW: '在约定地点将货物交买方处置时转移风险，卖方不负责装车与出口清关。',
  FCA: '在指定交货地点交给买方指定承运人时转移风险；厂内交货含装车。',
  FAS: '在指定装运港将货物置于船边时转移风险，仅适用于水运。',
  FOB: '在指定装运港货物装上船时转移风险，仅适用于水运。',
  CFR: '装运港装上船时即转移风险；卖方付目的港运费，仅适用于水运。',
  CIF: '装运港装上船时即转移风险；卖方付运费与保险，默认最低险别，仅适用于水运。',
  CPT: '交给第一承运人时转移风险，尽管卖方支付到指定目的地的运费。',
  CIP: '交给第一承运人时转移风险；卖方支付运费和保险，默认较广险别。',
  DAP: '在指定目的地车上交买方处置、尚未卸货时转移风险，买方进口清关。',
  DPU: '在指定目的地完成卸货后转移风险，买方负责进口清关。',
  DDP: '卖方完成进口清关，在目的地车上待卸货时转移风险；税费须核实。',
};
