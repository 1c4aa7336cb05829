import { expect, test } from 'vitest';
import { leadsToSupplier } from './supplier-place.ts';

test('a town or port hides a supplier, and an address, a person or a factory is one', () => {
  const leads = (place: string) => leadsToSupplier(place, { origins: [place], ownPlaces: [] });
  const towns = ['', '宁波', '浙江慈溪', '浙江省宁波市', '中国 浙江省 宁波市 慈溪市', '上海', '宁波港'];
  const abroad = ['Cixi', "Xi'an", 'Ningbo Port', 'Yiwu, Zhejiang, China', 'Foshan City, Guangdong Province'];
  expect([...towns, ...abroad].filter(leads)).toEqual([]);
  const chinese = ['永康市五金城 8 号', '宁波 王建国', '恒达厂', '慈溪市恒达电器', '浙江省慈溪市新兴大道'];
  const english = ['Hengda Electric', 'Hengda, Cixi', 'No. 8 Gongye Rd, Cixi', 'Cixi 13800138000'];
  expect([...chinese, ...english].filter((place) => !leads(place))).toEqual([]);
});
