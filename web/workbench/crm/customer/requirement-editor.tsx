import { useState } from 'react';
import {
  type RequirementField,
  requirementFields,
  requirementLabels,
} from '../../../../shared/crm/requirement-fields.ts';
import { hasLostSource, type RequirementRecord } from '../../../../shared/crm/requirement-state.ts';
import type { CustomerScope } from '../../../api/query-table.ts';
import { Button } from '../../../ui/button.tsx';
import { Card, CardBody, Facts } from '../../../ui/card.tsx';
import { Field, Fields, Input } from '../../../ui/field.tsx';
import { LatinText } from '../../../ui/latin-text.tsx';
import { AlertLine, StatusLine } from '../../../ui/notes.tsx';
import { Select } from '../../../ui/select.tsx';
import type { CustomerContext } from './customer-context.ts';
import { RequirementCandidates } from './requirement-candidates.tsx';
import { RequirementHistory } from './requirement-history.tsx';
import { RequirementMessagePicker } from './requirement-message-picker.tsx';
import type { OpenSource } from './requirement-source.tsx';
import { type RequirementChange, useRequirementAction } from './use-requirement-action.ts';

interface RequirementEditorProps extends CustomerScope {
  context: CustomerContext;
  record: RequirementRecord | undefined;
  onSource: OpenSource | undefined;
}

/** What is wanted in one conversation: typed, or proposed from a message and then decided on. */
export function RequirementEditor({
  scopeKey,
  customerId,
  context,
  record,
  onSource,
}: RequirementEditorProps) {
  const { accountId, conversationId, label } = context;
  const scope = { scopeKey, customerId };
  const place = { accountId, conversationId };
  const [mode, setMode] = useState<'manual' | 'propose'>('manual');
  const [field, setField] = useState<RequirementField>('product');
  const [value, setValue] = useState('');
  const [messageId, setMessageId] = useState<string>();
  const [replacing, setReplacing] = useState<string>();
  const save = useRequirementAction({
    scope,
    place,
    version: record?.version ?? 0,
    onSaved() {
      setValue('');
      setMessageId(undefined);
      setReplacing(undefined);
    },
  });

  const isProposal = mode === 'propose';
  const isIncomplete = isProposal && (!messageId || !value.trim());
  const typed: RequirementChange = { action: mode, field, value: value.trim() || null };

  return (
    <Card title={<LatinText text={label} />}>
      <CardBody>
        <Facts
          facts={requirementFields.map((name) => [
            requirementLabels[name],
            <ConfirmedValue key={name} record={record} field={name} />,
          ])}
        />
        {record && (
          <RequirementCandidates
            record={record}
            disabled={save.isPending}
            replacing={replacing}
            onReplacing={setReplacing}
            onDecide={save.mutate}
            onSource={onSource}
          />
        )}
        <form
          className="stack"
          onSubmit={(event) => {
            event.preventDefault();
            save.mutate(isProposal && messageId ? { ...typed, messageId } : typed);
          }}
        >
          <Fields>
            <Field label="录入方式">
              <Select
                aria-label="需求录入方式"
                value={mode}
                onChange={({ target }) => {
                  setMode(target.value as typeof mode);
                  setMessageId(undefined);
                  save.reset();
                }}
              >
                <option value="manual">手工输入并确认</option>
                <option value="propose">用户选取消息建立候选</option>
              </Select>
            </Field>
            <Field label="需求字段">
              <Select
                value={field}
                onChange={({ target }) => {
                  setField(target.value as RequirementField);
                  setValue('');
                  save.reset();
                }}
              >
                {requirementFields.map((name) => (
                  <option key={name} value={name}>
                    {requirementLabels[name]}
                  </option>
                ))}
              </Select>
            </Field>
          </Fields>
          <Field label="字段值（留空表示未知）">
            <Input
              aria-label="需求字段值"
              type={field === 'desiredDate' ? 'date' : 'text'}
              maxLength={2000}
              placeholder={field === 'currency' ? '例如 USD' : '待确认'}
              value={value}
              onChange={({ target }) => setValue(target.value)}
            />
          </Field>
          {isProposal && (
            <RequirementMessagePicker
              place={{ ...scope, ...place }}
              chosen={messageId}
              onChoose={setMessageId}
            />
          )}
          <div>
            <Button type="submit" busy={save.isPending} disabled={isIncomplete}>
              {isProposal ? '保存为待确认候选' : '人工确认字段'}
            </Button>
          </div>
        </form>
        {save.isSuccess && <StatusLine tone="good">需求操作已保存</StatusLine>}
        {save.error && <AlertLine>{save.error.message}</AlertLine>}
        {record && record.history.length > 0 && <RequirementHistory record={record} onSource={onSource} />}
      </CardBody>
    </Card>
  );
}

interface ConfirmedValueProps {
  record: RequirementRecord | undefined;
  field: RequirementField;
}

function ConfirmedValue({ record, field }: ConfirmedValueProps) {
  const value = record?.confirmed[field];
  if (!record || !value) return <span className="soft">待确认</span>;
  return (
    <>
      <LatinText text={value} />
      {hasLostSource(record, field) && <p className="note text-attention">来源失效 · 待复核（值保留）</p>}
    </>
  );
}
