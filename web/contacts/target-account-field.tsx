import { useState } from 'react';
import type { Account } from '../../shared/types.ts';
import { Field } from '../ui/field.tsx';
import { Select } from '../ui/select.tsx';
import { accountCanCreate } from './contact-filters.ts';

/** The account that a new contact is to belong to: at first the given one, if it takes new contacts. */
export function useTargetAccount(accounts: readonly Account[], defaultAccountId: string) {
  const [chosenId, choose] = useState(defaultAccountId);
  const open = accounts.filter(accountCanCreate);
  const accountId = (open.find(({ id }) => id === chosenId) ?? open[0])?.id;
  return { accountId, choose };
}

interface TargetAccountFieldProps {
  label: string;
  accounts: readonly Account[];
  /** Absent when no account takes new contacts. */
  accountId: string | undefined;
  onChoose: (accountId: string) => void;
}

export function TargetAccountField({ label, accounts, accountId, onChoose }: TargetAccountFieldProps) {
  return (
    <Field label={label} error={!accountId && '请先连接 WhatsApp 账号'}>
      <Select
        value={accountId ?? ''}
        disabled={!accountId}
        onChange={(event) => onChoose(event.target.value)}
      >
        {!accountId && <option value="">没有可用账号</option>}
        {accounts.map((account) => (
          <option key={account.id} value={account.id} disabled={!accountCanCreate(account)}>
            {account.name} · {account.provider} · {readiness(account)}
          </option>
        ))}
      </Select>
    </Field>
  );
}

function readiness(account: Account): string {
  if (!accountCanCreate(account)) return '需先连接';
  return account.status === 'connected' ? '在线' : '可先建档';
}
