import { useMutation } from '@tanstack/react-query';
import { Download } from 'lucide-react';
import { useState } from 'react';
import { contactMatches, contactName, shownPhone } from '../../shared/contacts/contact-list.ts';
import { csvDocument } from '../../shared/csv.ts';
import type { Contact } from '../../shared/types.ts';
import { apiClient } from '../api/api-client.ts';
import { refreshCustomerWork } from '../api/refresh.ts';
import { ChangedElsewhere, overLatest, type TypedText } from '../editing/merge-changes.ts';
import { downloadCsv } from '../format/download.ts';
import { Button } from '../ui/button.tsx';
import { Check } from '../ui/check.tsx';
import { Input, SearchField } from '../ui/field.tsx';
import { GuardedModal } from '../ui/guarded-modal.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { Table } from '../ui/lists/table.tsx';
import { useRowsInSight } from '../ui/lists/use-rows-in-sight.ts';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { Toolbar } from '../ui/page.tsx';
import { shownName } from './contact-filters.ts';
import { ALIAS_LIMIT } from './use-alias-form.ts';

interface ContactManagerDialogProps {
  contacts: readonly Contact[];
  onClose: () => void;
}

/** Changes many aliases at once, and takes the directory out as a table. */
export function ContactManagerDialog({ contacts, onClose }: ContactManagerDialogProps) {
  const [search, setSearch] = useState('');
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(new Set());
  const [aliases, setAliases] = useState<Readonly<Record<string, TypedText>>>({});
  const [savedCount, setSavedCount] = useState<number>();
  const found = contacts.filter((contact) => contactMatches(contact, search));
  const selected = contacts.filter(({ id }) => selectedIds.has(id));
  const rows = useRowsInSight({ count: found.length, height: 53, pickedBy: search });

  const save = useMutation({
    async mutationFn() {
      setSavedCount(undefined);
      let saved = 0;
      try {
        for (const contact of selected) if (await saveAlias(contact)) saved++;
      } finally {
        await refreshCustomerWork();
        setSavedCount(saved);
      }
    },
  });

  /** Leaves alone what another window says of those that nobody typed in. */
  async function saveAlias(contact: Contact): Promise<boolean> {
    const { id } = contact;
    const typed = aliases[id];
    if (!typed) return false;
    const { alias } = await apiClient.contact(id);
    try {
      const [wanted, before] = [{ alias: typed.text.trim() }, { alias: typed.before }];
      const { whole, changes } = overLatest(wanted, before, { alias });
      if (changes.alias !== undefined) await apiClient.updateContactAlias(id, whole);
      setAliases(({ [id]: _, ...others }) => others);
      return changes.alias !== undefined;
    } catch (error) {
      if (!(error instanceof ChangedElsewhere)) throw error;
      setAliases((others) => ({ ...others, [id]: { ...typed, before: alias } }));
      throw new Error(`${contactName(contact)}：${error.message}`);
    }
  }

  function select(changed: readonly Contact[], isOn: boolean) {
    const ids = new Set(selectedIds);
    for (const { id } of changed) {
      if (isOn) ids.add(id);
      else ids.delete(id);
    }
    setSelectedIds(ids);
  }

  return (
    <GuardedModal
      title="通讯录管理"
      width="wide"
      locked={save.isPending}
      dirty={Object.values(aliases).some(({ text, before }) => text !== before)}
      onClose={onClose}
      status={`已选 ${selected.length} 位`}
      actions={
        <>
          <Button
            disabled={save.isPending || found.length === 0}
            onClick={() => exportContacts(selected.length > 0 ? selected : found)}
          >
            <Download />
            导出 CSV
          </Button>
          <Button
            kind="primary"
            busy={save.isPending}
            disabled={selected.length === 0}
            onClick={() => save.mutate()}
          >
            保存所选备注
          </Button>
        </>
      }
    >
      <Toolbar>
        <SearchField
          label="搜索管理联系人"
          placeholder="搜索备注、WhatsApp 名或号码"
          value={search}
          onChange={setSearch}
        />
        {savedCount !== undefined && <StatusLine tone="good">已保存 {savedCount} 条备注。</StatusLine>}
      </Toolbar>
      {save.error && <AlertLine>{save.error.message}</AlertLine>}
      <Table long aria-rowcount={found.length + 1} style={{ tableLayout: 'fixed' }}>
        <thead>
          <tr>
            <th style={{ width: 40 }}>
              <Check
                aria-label="选择全部搜索结果"
                checked={found.length > 0 && found.every(({ id }) => selectedIds.has(id))}
                disabled={save.isPending}
                onChange={(event) => select(found, event.target.checked)}
              />
            </th>
            <th>WhatsApp 名／号码</th>
            <th>本地备注</th>
          </tr>
        </thead>
        <tbody ref={rows.listRef}>
          {rows.before > 0 && <tr style={{ height: rows.before }} />}
          {rows.indexes.map((index) => {
            const contact = found[index];
            if (!contact) return null;
            const { id, phone, alias } = contact;
            const label = contactName(contact);
            const ownName = shownName(contact);
            return (
              <tr
                key={id}
                ref={rows.measure}
                data-index={index}
                aria-rowindex={index + 2}
                aria-selected={selectedIds.has(id)}
              >
                <td>
                  <Check
                    aria-label={`选择 ${label}`}
                    checked={selectedIds.has(id)}
                    disabled={save.isPending}
                    onChange={(event) => select([contact], event.target.checked)}
                  />
                </td>
                <td>
                  <p className="strong clip" title={ownName}>
                    <LatinText text={ownName} />
                  </p>
                  {ownName !== phone && (
                    <p className="note">
                      <LatinText text={shownPhone(phone)} />
                    </p>
                  )}
                </td>
                <td>
                  <Input
                    aria-label={`${label} 的备注`}
                    maxLength={ALIAS_LIMIT}
                    value={aliases[id]?.text ?? alias}
                    disabled={save.isPending}
                    onChange={(event) => {
                      const before = aliases[id]?.before ?? alias;
                      setAliases({ ...aliases, [id]: { text: event.target.value, before } });
                      // Only what is selected is saved.
                      select([contact], true);
                    }}
                  />
                </td>
              </tr>
            );
          })}
          {rows.after > 0 && <tr style={{ height: rows.after }} />}
          {found.length === 0 && (
            <tr>
              <td colSpan={3}>暂无匹配联系人。</td>
            </tr>
          )}
        </tbody>
      </Table>
      <p className="note">
        修改备注不会覆盖 WhatsApp 名称。未勾选联系人时导出当前搜索结果，勾选后只导出所选联系人。
      </p>
    </GuardedModal>
  );
}

function exportContacts(contacts: readonly Contact[]): void {
  const rows = contacts.map(({ alias, displayName, phone }) => [alias, displayName, phone]);
  downloadCsv(csvDocument([['备注名', 'WhatsApp 名', '号码'], ...rows]), '通讯录.csv');
}
