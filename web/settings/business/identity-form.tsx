import { identitySchema, type WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { Check } from '../../ui/check.tsx';
import { Field, FieldGroup, Fields, Input, TextArea } from '../../ui/field.tsx';
import { SectionForm } from './section-form.tsx';
import { useSectionForm } from './use-section-form.ts';

const exportMarkets = [
  '北美',
  '欧洲',
  '东南亚',
  '南亚',
  '中东',
  '非洲',
  '拉丁美洲',
  '大洋洲',
  '东亚',
  '其他',
];

export function IdentityForm({ settings }: { settings: WorkbenchSettings }) {
  const form = useSectionForm({
    settings,
    queryKey: queryKeys.workbenchSettings,
    sectionOf: ({ identity }) => identity,
    schema: identitySchema,
    read: apiClient.workbenchSettings,
    save: apiClient.saveIdentity,
  });
  const { data, edit, errorOf } = form;
  const { markets } = data;

  return (
    <SectionForm
      id="identity"
      title="我的身份"
      label="身份"
      form={form}
      saveLabel="保存身份"
      savedText="已保存提交时的身份资料，后续修改请另行保存"
    >
      <Fields size="wide">
        <Field label="公司名" error={errorOf('company')}>
          <Input
            name="company"
            maxLength={200}
            value={data.company}
            onChange={(event) => edit({ company: event.target.value })}
          />
        </Field>
        <Field label="产品官网" error={errorOf('website')}>
          <Input
            name="website"
            type="url"
            placeholder="https://"
            value={data.website}
            onChange={(event) => edit({ website: event.target.value })}
          />
        </Field>
        <Field label="主营产品类目" span="all" error={errorOf('categories')}>
          <TextArea
            name="categories"
            rows={3}
            value={data.categories}
            onChange={(event) => edit({ categories: event.target.value })}
          />
        </Field>
      </Fields>
      <FieldGroup label="主要出口市场（多选）">
        <div className="row wrap" style={{ columnGap: 'var(--space-6)' }}>
          {/* Also those that an older version offered. */}
          {[...new Set([...exportMarkets, ...markets])].map((market) => (
            <Check
              key={market}
              checked={markets.includes(market)}
              onChange={({ target }) =>
                edit({
                  markets: target.checked ? [...markets, market] : markets.filter((name) => name !== market),
                })
              }
            >
              {market}
            </Check>
          ))}
        </div>
      </FieldGroup>
    </SectionForm>
  );
}
