import { privacySchema, type WorkbenchSettings } from '../../../shared/settings/workbench-settings.ts';
import { apiClient } from '../../api/api-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { Check } from '../../ui/check.tsx';
import { Field, FieldGroup, TextArea } from '../../ui/field.tsx';
import { SectionForm } from './section-form.tsx';
import { useSectionForm } from './use-section-form.ts';

export function PrivacyForm({ settings }: { settings: WorkbenchSettings }) {
  const form = useSectionForm({
    settings,
    queryKey: queryKeys.workbenchSettings,
    sectionOf: ({ privacy }) => privacy,
    schema: privacySchema,
    read: apiClient.workbenchSettings,
    save: apiClient.savePrivacy,
    prepare: (typed) => ({
      ...typed,
      prohibited: typed.prohibited.map((line) => line.trim()).filter(Boolean),
    }),
  });
  const { data, edit, errorOf } = form;

  return (
    <SectionForm
      id="privacy"
      title="红线与隐私"
      label="红线与隐私"
      form={form}
      saveLabel="保存红线与隐私"
      savedText="已保存提交时的红线与隐私，后续修改请另行保存"
    >
      <Field label="禁答项（每行一条）" error={errorOf('prohibited')}>
        <TextArea
          name="prohibited"
          rows={6}
          value={data.prohibited.join('\n')}
          onChange={({ target }) => edit({ prohibited: target.value === '' ? [] : target.value.split('\n') })}
        />
      </Field>
      <FieldGroup label="哪些内容不发模型">
        <div className="stack" data-gap="tight">
          <Check
            checked={data.excludePriceScreenshots}
            onChange={({ target }) => edit({ excludePriceScreenshots: target.checked })}
          >
            包含价格的截图
          </Check>
          <Check
            checked={data.excludeContactDetails}
            onChange={({ target }) => edit({ excludeContactDetails: target.checked })}
          >
            客户联系方式
          </Check>
          <p className="note">聊天翻译仍会发送消息原文；用图片抽取产品资料时，图中文字（含价格）也会发送。</p>
        </div>
      </FieldGroup>
    </SectionForm>
  );
}
