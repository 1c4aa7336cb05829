import { expect, test } from 'vitest';
import { tellsOfSupplier } from './supplier-traces.ts';

const own = ['Lucky Export Co., Ltd', '幸运进出口有限公司', 'lucky.example', ''];

test('what leads to a supplier or tells what was paid is found', () => {
  const reached = `王总 13800138000|Tel. 0574-8765 4321|+86 574 8765 4321|Telephone: 86-574-87654321|Tel.0086 574 8765 4321|
    sales@foo.example|www.foo.example|detail.1688.com/offer/1|微信：zhangsan|WeChat: zetapump|WeChat foo8888|QQ 12345678|
    foo.net weight 2 kg`;
  const named = `泽塔有限公司|Foo Co,.Ltd|生产厂家：泽塔|供应商 泽塔|Supplier contact info: Foo|Maker\tFoo|Made by Foo Pumps|公司：泽塔|
    工厂名称：泽塔|联系人：　张三|地址：永康市五金城8号|Add: No. 8 Gongye Rd|
    地址：中山路甲12号|地址：2路12号|RedMaker: Foo`;
  const paid = `¥22.5|RMB 22.5|22.5 RMB|22.5元|进价 20|含税 22.5|采购价 20|出厂价（含税）22.5|批发价八块五|厂家报价：9|成本 22.5|成本约8|
    Factory price: USD 5.2|USD 5.2 ex-factory price|Unit cost is about USD 5|Cost: 5|cost 12.5 USD`;
  const texts = [reached, named, paid].flatMap((list) => list.split(/\|\s*/));
  expect(texts.filter((text) => !tellsOfSupplier(`Steel, 2 mm\n${text}, red`, own))).toEqual([]);
});

test('what describes or praises the goods is not, nor who sells them', () => {
  const goods = `厂家质保：2年|制造商认证：CE, UL, FCC|Battery by EVE Energy, 280Ah cells; 6000 cycles|Ice maker: yes|
    Body made by CNC machining from 6061-T6|Address: 1-247 (Modbus) · Phone: iPhone 12-15|EAN 6901380013800, 1200-800-1500 mm|
    OEM 0281002455, 095000-5550|适用：学校 公司 家庭|
    5V@2.5A, WeChat payment, -20 to +60 °C|Competitive factory price, MOQ 100 pcs|Cost-effective 2 in 1 charger|运行成本低，2年质保|
    Power:750W.Net weight:12kg|220V.NET WEIGHT(kg): 12|Icemaker: 12 kg|地址：1-247，继电器：2路`;
  const seller = `保修：幸运进出口有限公司|厂家：幸运进出口有限公司\n红色|Manufacturer: Lucky Export Co., Ltd|
    Warranty by LUCKY EXPORT CO.,LTD. https://www.lucky.example/en, sales@lucky.example`;
  const texts = [goods, seller].flatMap((list) => list.split(/\|\s*/));
  expect(texts.filter((text) => tellsOfSupplier(text, own))).toEqual([]);
});
