import { useMutation, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { Account, Contact, ProvisionedContact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { useTranslationPreference } from '../api/queries.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { queries } from '../api/query-table.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { Button } from '../ui/button.tsx';
import { LoadError } from '../ui/placeholders.tsx';
import { ToggleRow } from '../ui/toggle-row.tsx';
import { AddContactForm } from './add-contact-form.tsx';
import { accountCanCreate, type ContactSource } from './contact-filters.ts';
import { ContactManagerDialog } from './contact-manager-dialog.tsx';
import styles from './contact-tools.module.css';
import { CrmContactImportForm } from './crm-contact-import-form.tsx';
import type { Feedback } from './use-feedback.ts';

interface ContactToolsProps {
  accounts: readonly Account[];
  accountId: string | undefined;
  contacts: readonly Contact[];
  feedback: Feedback;
  /** The page shows what was added: its account, and where it came from. */
  onAdded: (contact: Contact, source: ContactSource) => void;
}

/** The seldom needed chores of the contacts page; what they need is read while they are shown. */
export function ContactTools({ accounts, accountId, contacts, feedback, onAdded }: ContactToolsProps) {
  const [window, setWindow] = useState<'add' | 'import' | 'manage'>();
  const crmContacts = useQuery(queries.crmContacts);
  const preference = useTranslationPreference();
  const failure = crmContacts.error ?? preference.error;
  const canAdd = accountId !== undefined && accounts.some(accountCanCreate);
  const close = () => setWindow(undefined);

  function finish({ contact }: ProvisionedContact, source: ContactSource, text: string) {
    close();
    feedback.succeed(text);
    refreshCustomerWork();
    onAdded(contact, source);
  }

  return (
    <>
      <div className="row wrap">
        <Button disabled={!canAdd} onClick={() => setWindow('add')}>
          手动添加
        </Button>
        <Button disabled={!canAdd || !crmContacts.data?.length} onClick={() => setWindow('import')}>
          从 CRM 导入
        </Button>
        <Button disabled={!accountId} onClick={() => setWindow('manage')}>
          通讯录管理
        </Button>
      </div>
      <p className="note">
        {crmContacts.data
          ? `${crmContacts.data.length} 位外部 CRM 联系人可导入。`
          : '展开后读取外部 CRM 联系人。'}
        手动添加与导入的名单可在来源筛选中查看。
      </p>
      {failure && (
        <LoadError
          message={`管理资料读取失败：${failure.message}`}
          retryLabel="重试读取管理资料"
          onRetry={() => {
            crmContacts.refetch();
            preference.refetch();
          }}
        />
      )}
      <section className={styles.policy} aria-label="联系人自动建档策略">
        <div className="grow">
          <h2 className="strong">新入站联系人自动建档</h2>
          <p className="note">首次收到消息时自动创建或复用 客户档案 联系人。</p>
        </div>
        {preference.data && <AutoCreateSwitch isOn={preference.data.crmAutoCreate} feedback={feedback} />}
      </section>
      <p className="note">
        刷新会重新读取当前账号已收到的联系人。手机通讯录是否完整可用，取决于 WhatsApp 提供的名单。
      </p>
      {window === 'add' && accountId && (
        <AddContactForm
          accounts={accounts}
          defaultAccountId={accountId}
          onClose={close}
          onCreated={(created) =>
            finish(
              created,
              'manual',
              created.crmContact ? '联系人和 客户档案 建档已创建。' : '联系人已添加，可从列表发起会话。',
            )
          }
        />
      )}
      {window === 'import' && accountId && crmContacts.data && (
        <CrmContactImportForm
          accounts={accounts}
          crmContacts={crmContacts.data}
          defaultAccountId={accountId}
          onClose={close}
          onImported={(imported) =>
            finish(imported, 'imports', '客户档案 联系人已导入当前 WhatsApp 账号，可从列表发起会话。')
          }
        />
      )}
      {window === 'manage' && <ContactManagerDialog contacts={contacts} onClose={close} />}
    </>
  );
}

function AutoCreateSwitch({ isOn, feedback }: { isOn: boolean; feedback: Feedback }) {
  const change = useMutation({
    mutationFn: (crmAutoCreate: boolean) => apiClient.updateTranslationPreference({ crmAutoCreate }),
    onSuccess(saved) {
      queryClient.setQueryData(queryKeys.preference, saved);
      feedback.succeed(`新入站联系人自动建档已${saved.crmAutoCreate ? '开启' : '关闭'}。`);
    },
    onError: feedback.fail,
  });
  return (
    <ToggleRow
      label={isOn ? '已开启' : '已关闭'}
      checked={isOn}
      disabled={change.isPending}
      onChange={change.mutate}
    />
  );
}
