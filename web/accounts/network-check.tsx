import { useQuery } from '@tanstack/react-query';
import { queries } from '../api/query-table.ts';
import { NetworkProxyCard } from '../network/network-proxy-card.tsx';
import { NetworkTargetRow } from '../network/network-target-row.tsx';
import { TextButton } from '../ui/button.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import styles from './account-linking-page.module.css';

export type NetworkCheck = ReturnType<typeof useNetworkCheck>;

/** Whether this computer reaches WhatsApp, which no phone can make up for. */
export function useNetworkCheck() {
  const { data, error, isFetching, refetch } = useQuery({
    ...queries.loginNetworkCheck,
    retry: false,
    refetchOnWindowFocus: false,
  });
  const hasFailed = !isFetching && (error !== null || data?.results.some(({ ok }) => !ok) === true);
  return { results: data?.results, error, isFetching, hasFailed, refetch };
}

export function NetworkLine({ network }: { network: NetworkCheck }) {
  if (network.isFetching) return <StatusLine busy>正在检测电脑网络…</StatusLine>;
  if (network.hasFailed) return <StatusLine tone="attention">电脑网络检测未通过，请检查连接</StatusLine>;
  return <StatusLine tone="good">电脑已连通 WhatsApp · 等待手机关联</StatusLine>;
}

/** What the check found, and the proxy with which it may find more. */
export function NetworkPanel({ network, onApplied }: { network: NetworkCheck; onApplied: () => void }) {
  const { results, error, isFetching, refetch } = network;
  return (
    <section className={styles.network} aria-label="网络与代理设置">
      <div className="spread">
        <h2 className="heading">电脑网络</h2>
        <TextButton disabled={isFetching} onClick={() => refetch()}>
          重新检测 WhatsApp
        </TextButton>
      </div>
      <NetworkTargetRow results={results} />
      {error && <AlertLine>{error.message}</AlertLine>}
      <NetworkProxyCard login onApplied={onApplied} />
    </section>
  );
}
