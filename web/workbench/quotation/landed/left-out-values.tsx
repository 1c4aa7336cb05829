import { TextButton } from '../../../ui/button.tsx';
import { Remark } from '../../../ui/notes.tsx';
import type { LinePricing } from './use-line-pricing.ts';

/** What the user typed for another quantity, way or currency, and has to think of once more. */
export function LeftOutValues({ pricing: { leftOut, keep } }: { pricing: LinePricing }) {
  const { quantity, way, currency, unsure } = leftOut;
  if (!quantity && !way && !currency && !unsure) return null;
  return (
    <Remark tone="attention">
      {quantity && (
        <p>
          数量已变，原来填写的{quantity.join('、')}未计入本次核算。{' '}
          <TextButton onClick={() => keep('quantity')}>仍按原值计入</TextButton>
        </p>
      )}
      {way && <p>路线已变，原来填写的{way.join('、')}未计入本次核算，请按新路线填写。</p>}
      {currency && <p>产品的成本币种已变，原来填写的{currency.join('、')}未计入本次核算，请按新币种填写。</p>}
      {unsure && (
        <p>
          这份草稿由旧版本保存，无法确认其中的{unsure.join('、')}
          是否适用于当前数量、路线和成本币种，未计入本次核算，请核对。{' '}
          <TextButton onClick={() => keep('unsure')}>仍按原值计入</TextButton>
        </p>
      )}
    </Remark>
  );
}
