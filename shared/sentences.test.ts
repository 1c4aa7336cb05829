import { expect, test } from 'vitest';
import { sentencesOf } from './sentences.ts';

test.each([
  ['Our 1.5 m cable, i.e. the long one. | Which country?'],
  ['Dear Mr. Smith, it takes approx. 25 days (ca. 4 weeks). | Is that fine?'],
  ['1000 шт. TB-500 стоят 3.550 USD. | Нужен логотип?'],
  ['Para 20 uds. | ¿Qué color? | ¡Gracias!'],
  ['See https://x.com/?a=1. | He said "Ok." | And?'],
  ['您好。|单价3.55美元！|需要吗？'],
  ['สวัสดีค่ะ คุณนิด รับทราบค่ะ | ต้องการสีไหนคะ'],
  ['1. Size\n|2. Port'],
])('a sentence ends where it ends: %s', (text) => {
  expect(sentencesOf(text.replaceAll('|', '').replaceAll('  ', ' ')).map((one) => one.trim())).toEqual(
    text.split('|').map((one) => one.trim()),
  );
});
