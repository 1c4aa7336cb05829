import { useQuery } from '@tanstack/react-query';
import type { DocumentSettings } from '../../../shared/documents/document-defaults.ts';
import { queries } from '../../api/query-table.ts';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { SectionForm } from '../business/section-form.tsx';
import { useDocumentSettingsForm } from './use-document-settings-form.ts';

/** Where the company sits, which is where its goods come from unless a document says something else. */
export function CompanyOriginPanel() {
  const { data: settings, error, isFetching, refetch } = useQuery(queries.documentDefaults);
  if (settings) return <CompanyForm settings={settings} />;
  if (error) return <LoadError message={error.message} busy={isFetching} onRetry={refetch} />;
  return <StatusLine busy>正在读取公司资料…</StatusLine>;
}

function CompanyForm({ settings }: { settings: DocumentSettings }) {
  const form = useDocumentSettingsForm(settings, (typed) => ({
    ...typed,
    countryOfOrigin: typed.countryOfOrigin.trim() || 'China',
  }));
  return (
    <SectionForm
      id="company-origin"
      title="公司资料"
      label="公司资料"
      form={form}
      isReady={form.isReady}
      saveLabel="保存公司资料"
      savedText="已保存提交时的公司资料，后续修改请另行保存"
    >
      <Fields size="wide">
        <Field label="国家 / 默认原产地" error={form.errorOf('countryOfOrigin')}>
          <Input
            name="countryOfOrigin"
            maxLength={120}
            value={form.data.countryOfOrigin}
            onChange={({ target }) => form.edit({ countryOfOrigin: target.value })}
          />
        </Field>
      </Fields>
      <p className="note">与单据默认原产地共用一项设置；仅带入新单据，每份单据仍可修改。</p>
    </SectionForm>
  );
}
