import { Plus } from 'lucide-react';
import type { Product } from '../../../shared/products/product.ts';
import type { PublicFact } from '../../../shared/reception/business-records.ts';
import { Button } from '../../ui/button.tsx';
import { Section } from '../../ui/editor.tsx';
import { Field, Fields, Input, TextArea } from '../../ui/field.tsx';
import { Fold } from '../../ui/fold.tsx';
import { Select } from '../../ui/select.tsx';
import { businessDay, type ReceptionFields } from './reception-form.ts';

const kinds: Record<PublicFact['kind'], string> = {
  company: '公司介绍',
  business: '主营业务',
  policy: '服务政策',
  specification: '产品规格',
  packaging: '包装',
  moq: 'MOQ',
  certification: '认证',
  price: '有效售价资料',
};

const MOST_FACTS = 200;

interface PublicFactsEditorProps extends ReceptionFields {
  products: readonly Product[];
}

export function PublicFactsEditor({ data, edit, errorOf, products }: PublicFactsEditorProps) {
  const facts = data.publicFacts;
  const change = (index: number, changes: Partial<PublicFact>) =>
    edit({ publicFacts: facts.map((fact, place) => (place === index ? { ...fact, ...changes } : fact)) });
  const add = () => {
    const fact: PublicFact = {
      id: crypto.randomUUID(),
      kind: 'company',
      productId: null,
      visibility: 'public',
      content: '',
      source: '',
      conditions: '',
      validFrom: businessDay(),
      validUntil: '',
    };
    edit({ publicFacts: [...facts, fact] });
  };

  return (
    <Fold title={`对外资料 · 来源与有效期（${facts.length}）`}>
      <div className="stack" data-gap="wide">
        <p className="note">
          只使用对外、有来源且当前有效的资料。内部资料不会交给模型；资料中的价格不等于授权报价。
        </p>
        {facts.map((fact, index) => {
          const nameOf = (field: keyof PublicFact) => `publicFacts.${index}.${field}`;
          /** Named by its path, so that a refusal leads to it. */
          const control = (field: 'content' | 'source' | 'conditions' | 'validFrom' | 'validUntil') => ({
            name: nameOf(field),
            value: fact[field],
            onChange: ({ target }: { target: { value: string } }) => change(index, { [field]: target.value }),
          });
          return (
            <Section key={fact.id} title={`资料 ${index + 1}`}>
              <Fields size="wide">
                <Field label="资料类别">
                  <Select
                    value={fact.kind}
                    onChange={({ target }) => change(index, { kind: target.value as PublicFact['kind'] })}
                  >
                    {Object.entries(kinds).map(([kind, label]) => (
                      <option key={kind} value={kind}>
                        {label}
                      </option>
                    ))}
                  </Select>
                </Field>
                <Field label="资料权限">
                  <Select
                    value={fact.visibility}
                    onChange={({ target }) =>
                      change(index, { visibility: target.value as PublicFact['visibility'] })
                    }
                  >
                    <option value="public">对外资料</option>
                    <option value="internal">内部资料（不进入 AI 接待）</option>
                  </Select>
                </Field>
                <Field label="适用产品">
                  <Select
                    value={fact.productId ?? ''}
                    onChange={({ target }) => change(index, { productId: target.value || null })}
                  >
                    <option value="">公司通用</option>
                    {products.map(({ id, model }) => (
                      <option key={id} value={id}>
                        {model}
                      </option>
                    ))}
                  </Select>
                </Field>
              </Fields>
              <Field label="资料正文" error={errorOf(nameOf('content'))}>
                <TextArea rows={3} maxLength={6000} {...control('content')} />
              </Field>
              <Fields size="wide">
                <Field label="来源" error={errorOf(nameOf('source'))}>
                  <Input maxLength={500} placeholder="文件编号、政策版本或审核记录" {...control('source')} />
                </Field>
                <Field label="适用条件" error={errorOf(nameOf('conditions'))}>
                  <Input maxLength={500} {...control('conditions')} />
                </Field>
                <Field label="生效日期" error={errorOf(nameOf('validFrom'))}>
                  <Input type="date" {...control('validFrom')} />
                </Field>
                <Field label="失效日期" error={errorOf(nameOf('validUntil'))}>
                  <Input type="date" {...control('validUntil')} />
                </Field>
              </Fields>
              <div>
                <Button size="small" onClick={() => edit({ publicFacts: facts.toSpliced(index, 1) })}>
                  移除此资料
                </Button>
              </div>
            </Section>
          );
        })}
        <div>
          <Button size="small" disabled={facts.length >= MOST_FACTS} onClick={add}>
            <Plus />
            添加资料
          </Button>
        </div>
      </div>
    </Fold>
  );
}
