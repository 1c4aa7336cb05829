import type { AccountRemovalImpact } from '../../../shared/accounts/account-removal.ts';
import { Check } from '../../ui/check.tsx';
import { AlertLine } from '../../ui/notes.tsx';
import styles from './removal-scope.module.css';

const counted = [
  ['contacts', '联系人'],
  ['conversations', '会话'],
  ['messages', '聊天消息'],
  ['documents', '报价 / PI 等单据'],
  ['events', '客户跟进记录'],
  ['drafts', '内部核算草稿'],
  ['sales', '销售反馈记录'],
  ['requirements', '客户需求记录'],
  ['tasks', '客户待办'],
  ['media', '本地附件'],
] as const;

/** How much goes with an account. */
export function RemovalCounts({ impact }: { impact: AccountRemovalImpact }) {
  return (
    <dl className={styles.counts}>
      {counted.map(([kind, label]) => (
        <div key={kind}>
          <dt>{label}</dt>
          <dd data-none={impact[kind] === 0 || undefined}>{impact[kind]}</dd>
        </div>
      ))}
    </dl>
  );
}

interface RemovalRoutingRulesProps {
  impact: AccountRemovalImpact;
  disabled: boolean;
  isWithRules: boolean;
  onChange: (isWithRules: boolean) => void;
}

/** Rules that lead new customers to the account go with it, or are changed first by whoever made them. */
export function RemovalRoutingRules({ impact, disabled, isWithRules, onChange }: RemovalRoutingRulesProps) {
  if (impact.routingReferences === 0) return null;
  return (
    <div className="stack">
      <div>
        <p>以下路由正在使用此账号：</p>
        <ul className="soft">
          {impact.routingRules.map(({ id, name, owned }) => (
            <li key={id}>
              {name}
              {!owned && '（其他用户或共享规则）'}
            </li>
          ))}
        </ul>
      </div>
      {impact.canDeleteHistory ? (
        <Check checked={isWithRules} disabled={disabled} onChange={(event) => onChange(event.target.checked)}>
          同时删除这些路由规则；也可先在连接设置中更换规则账号
        </Check>
      ) : (
        <AlertLine>请先由路由负责人调整其他用户或共享规则，再删除账号。</AlertLine>
      )}
    </div>
  );
}
