import { Check, X } from 'lucide-react';
import type { NetworkTestResult } from '../../shared/network/network-status.ts';
import styles from './network-target-row.module.css';

/** How a connectivity test went, one row for each target. */
export function NetworkTargetRow({ results = [] }: { results: NetworkTestResult[] | undefined }) {
  return (
    <ul className={styles.results} aria-live="polite" aria-label="连通性检测结果">
      {results.map(({ target, ok, message, elapsedMs }) => (
        <li key={target} data-ok={ok}>
          {ok ? <Check aria-label="成功" /> : <X aria-label="失败" />}
          <span className="strong no-wrap">{target === 'whatsapp' ? 'WhatsApp' : 'Meta Graph'}</span>
          <span className="grow">{message}</span>
          <span className="note">{(elapsedMs / 1000).toFixed(2)}s</span>
        </li>
      ))}
    </ul>
  );
}
