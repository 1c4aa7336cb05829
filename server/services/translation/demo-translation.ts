import type { TranslatedText } from './translate-text.ts';

const sentences = new Map([
  [
    'Hola, nos interesan 500 unidades. ¿Podrían compartir el precio FOB?',
    '您好，我们对 500 件产品感兴趣。可以提供 FOB 报价吗？',
  ],
  ['Necesitamos muestras antes de confirmar el pedido.', '我们需要先收到样品，再确认订单。'],
  ['Could you confirm the lead time for the custom packaging?', '可以确认定制包装的交货周期吗？'],
  ['Can you send the latest catalog?', '可以发送最新的产品目录吗？'],
  ['¿Cuál es la cantidad mínima de pedido?', '最小起订量是多少？'],
]);

/** What the pretended model of the demo answers. */
export function demoTranslation(source: string, targetLanguage: string): TranslatedText {
  const text = sentences.get(source) ?? `[${targetLanguage} 模拟译文] ${source}`;
  return { text, tokenUsage: Math.ceil((source.length + text.length) / 3) };
}
