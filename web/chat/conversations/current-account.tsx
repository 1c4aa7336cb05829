import { Suspense, useState } from 'react';
import type { Account } from '../../../shared/types.ts';
import { useCapabilities } from '../../api/queries.ts';
import { Avatar } from '../../ui/avatar.tsx';
import { Button } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import { onDemand } from '../../ui/on-demand.tsx';
import { TodayWorkStats } from '../../workbench/crm/coach/today-work-stats.tsx';
import styles from './current-account.module.css';

const SimulatedInboundForm = onDemand(
  async () => (await import('../composer/simulated-inbound-form.tsx')).SimulatedInboundForm,
);

/** Whose conversations these are. In a demo account the user also plays the customers. */
export function CurrentAccount({ account }: { account: Account }) {
  const { id, name, phone, avatarUrl, provider } = account;
  const { data: capabilities } = useCapabilities();
  const [isSimulating, setIsSimulating] = useState(false);
  return (
    <footer className={styles.account}>
      <Avatar name={name} person={phone || id} url={avatarUrl} size={26} />
      <div className="grow">
        <p className="clip" title={name}>
          {name} · <span className="soft">{phone ? <LatinText text={phone} /> : '当前账号'}</span>
        </p>
        <TodayWorkStats />
      </div>
      {provider === 'demo' && capabilities?.demoProviderEnabled && (
        <Button size="small" onClick={() => setIsSimulating(true)}>
          模拟来信
        </Button>
      )}
      {isSimulating && (
        <Suspense>
          <SimulatedInboundForm account={account} onClose={() => setIsSimulating(false)} />
        </Suspense>
      )}
    </footer>
  );
}
