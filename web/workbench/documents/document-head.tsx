import type { DocumentParty, DocumentPayload } from '../../../shared/documents/document-payload.ts';
import {
  type DocumentLanguage,
  documentLanguageNames,
  documentLanguages,
} from '../../../shared/documents/document-types.ts';
import { Section } from '../../ui/editor.tsx';
import { Field, Fields, Input } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';
import styles from './document-editor.module.css';

export interface PayloadFieldsProps {
  payload: DocumentPayload;
  edit: (changes: Partial<DocumentPayload>) => void;
}

/** In which language and when, and between whom. */
export function DocumentHead({ payload, edit }: PayloadFieldsProps) {
  const { language, issueDate, validUntil, currency, seller, buyer, buyerReference } = payload;
  return (
    <>
      <Fields>
        <Field label="单据语言">
          <Select
            value={language}
            onChange={({ target }) => edit({ language: target.value as DocumentLanguage })}
          >
            {documentLanguages.map((code) => (
              <option key={code} value={code}>
                {documentLanguageNames[code]} {code.toUpperCase()}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="日期">
          <Input type="date" value={issueDate} onChange={({ target }) => edit({ issueDate: target.value })} />
        </Field>
        <Field label="有效期">
          <Input
            type="date"
            value={validUntil}
            onChange={({ target }) => edit({ validUntil: target.value })}
          />
        </Field>
        <Field label="币种">
          <Input readOnly value={currency} />
        </Field>
      </Fields>
      <div className={styles.parties}>
        <Section title="卖方 / SHIPPER">
          <PartyNames party={seller} onChange={(changed) => edit({ seller: changed })} />
          <PartyContact party={seller} onChange={(changed) => edit({ seller: changed })} />
        </Section>
        <Section title="买方 / CONSIGNEE">
          <PartyNames party={buyer} onChange={(changed) => edit({ buyer: changed })} />
          <div className={styles.pair}>
            <PartyContact party={buyer} onChange={(changed) => edit({ buyer: changed })} />
            <Field label="客户参考号 / Buyer's Ref">
              <Input
                maxLength={200}
                value={buyerReference}
                onChange={({ target }) => edit({ buyerReference: target.value })}
              />
            </Field>
          </div>
        </Section>
      </div>
    </>
  );
}

interface PartyFieldsProps {
  party: DocumentParty;
  onChange: (party: DocumentParty) => void;
}

function PartyNames({ party, onChange }: PartyFieldsProps) {
  return (
    <>
      <Field label="名称">
        <Input
          maxLength={200}
          value={party.name}
          onChange={({ target }) => onChange({ ...party, name: target.value })}
        />
      </Field>
      <Field label="地址">
        <Input
          maxLength={1000}
          value={party.address}
          onChange={({ target }) => onChange({ ...party, address: target.value })}
        />
      </Field>
    </>
  );
}

function PartyContact({ party, onChange }: PartyFieldsProps) {
  return (
    <Field label="联系信息">
      <Input
        maxLength={300}
        value={party.contact}
        onChange={({ target }) => onChange({ ...party, contact: target.value })}
      />
    </Field>
  );
}
