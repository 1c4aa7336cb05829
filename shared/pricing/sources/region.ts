import { roundScaled } from '../../rounding.ts';
import { PricingRefusal } from '../pricing-refusal.ts';

// What transport costs in a part of China, against the average of the country.

export const REGION_FACTORS = {
  华东: { factor: 0.95, reason: '路网密集、回程车多，运价通常低于全国平均' },
  华南: { factor: 1, reason: '竞争充分，接近全国平均' },
  华北: { factor: 1, reason: '接近全国平均' },
  华中: { factor: 1, reason: '接近全国平均' },
  西南: { factor: 1.2, reason: '山路多、返程空载率高，运价偏高' },
  西北: { factor: 1.35, reason: '线路长、车源少，运价明显偏高' },
  东北: { factor: 1.15, reason: '冬季与返程因素，运价偏高' },
  边境口岸: { factor: 1.3, reason: '口岸周边管控与等候时间，通常加价' },
};
export type Region = keyof typeof REGION_FACTORS;

export const provinces: [Region, string[]][] = [
  ['华东', ['上海', '江苏', '浙江', '安徽', '福建', '江西', '山东']],
  ['华南', ['广东', '广西', '海南']],
  ['华北', ['北京', '天津', '河北', '山西', '内蒙古']],
  ['华中', ['河南', '湖北', '湖南']],
  ['西南', ['重庆', '四川', '贵州', '云南', '西藏']],
  ['西北', ['陕西', '甘肃', '青海', '宁夏', '新疆']],
  ['东北', ['辽宁', '吉林', '黑龙江']],
];

const borderPorts = [
  '瑞丽',
  '畹町',
  '凭祥',
  '东兴',
  '满洲里',
  '霍尔果斯',
  '阿拉山口',
  '二连浩特',
  '河口',
  '磨憨',
];

/** A port at the border goes before its province. */
export function detectRegion(address: string): Region | null {
  const named = (name: string) => address.includes(name);
  if (borderPorts.some(named)) return '边境口岸';
  return provinces.find(([, names]) => names.some(named))?.[0] ?? null;
}

/** A price to start from, until a forwarder names his own. */
export function adjustByRegion(baseUnitPrice: number, address: string) {
  if (!(Number.isFinite(baseUnitPrice) && baseUnitPrice >= 0)) {
    throw new PricingRefusal('基准单价必须是非负数');
  }
  const region = detectRegion(address);
  const { factor, reason } = region
    ? REGION_FACTORS[region]
    : { factor: 1, reason: '未识别发货地区域，按全国平均单价计算' };
  return {
    baseUnitPrice,
    adjustedUnitPrice: region ? roundScaled(baseUnitPrice * factor, 2) : baseUnitPrice,
    region,
    factor,
    reason,
    isEstimate: true,
  };
}
