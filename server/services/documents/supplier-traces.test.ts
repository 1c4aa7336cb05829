import { expect, test } from 'vitest';
import { tellsOfSupplier } from './supplier-traces.ts';

const own = ['Lucky Export Co., Ltd', '幸运进出口有限公司', 'lucky.example', ''];

test('what leads to a supplier or tells what was paid is found, and what describes the goods is not', () => {
  const found = [
    ...[
      '王总 13800138000',
      'Tel. 0574-8765 4321',
      '+86 574 8765 4321',
      'Tel: 86-574-87654321',
      'sales@foo.example',
      'www.foo.example',
    ],
    ...[
      'detail.1688.com/offer/1',
      '微信：zhangsan',
      'WeChat foo8888',
      'QQ 12345678',
      '泽塔有限公司',
      'Foo Co., Ltd',
    ],
    ...['¥22.5', 'RMB 22.5', '22.5 RMB', '22.5元', '进价 20', '含税价 22.5', '采购价 20'],
  ];
  expect(found.filter((text) => !tellsOfSupplier(`Steel, 2 mm\n${text}, red`, own))).toEqual([]);
  const clean = [
    ...['厂家质保：2年', '制造商认证：CE, UL, FCC', 'Battery by EVE Energy, 280Ah cells; 6000 cycles', ''],
    ...['Body made by CNC machining from 6061-T6', 'Address: 1-247 (Modbus) · Phone: iPhone 12-15'],
    ...[
      '5V@2.5A, WeChat payment, -20 to +60 °C',
      'EAN 6901380013800, 1200-800-1500 mm',
      '保修：幸运进出口有限公司',
    ],
    ...['Warranty by LUCKY EXPORT CO.,LTD. https://www.lucky.example/en, sales@lucky.example'],
  ];
  expect(clean.filter((text) => tellsOfSupplier(text, own))).toEqual([]);
});
