import { useEffect, useEffectEvent, useRef } from 'react';
import { webBasePath } from '../../shared/web-paths.ts';
import { useCapabilities } from '../api/queries.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { AccountChoice } from './account-choice.tsx';
import styles from './account-linking-page.module.css';
import { useLinkingAccount } from './linking-account.ts';
import { LinkingForm } from './linking-form.tsx';
import { LoginHeroVideo } from './login-hero-video.tsx';
import { NetworkLine, useNetworkCheck } from './network-check.tsx';

interface AccountLinkingPageProps {
  /** Absent for a new account. */
  accountId: string | undefined;
  onLater: () => void;
  /** The account is online. */
  onConnected: (accountId: string) => void;
}

/** Links a phone's WhatsApp, over the whole window. An account that is left unlinked stays, to be linked later. */
export function AccountLinkingPage({ accountId, onLater, onConnected }: AccountLinkingPageProps) {
  const linking = useLinkingAccount(accountId);
  const network = useNetworkCheck();
  const { data: capabilities } = useCapabilities();
  const { openSettings } = useShell();
  const { accounts, account, linkable = [], isChoosing, choose, chooseNew } = linking;

  const page = useRef<HTMLDivElement>(null);
  useEffect(() => page.current?.focus(), []);

  const connectedId = account?.status === 'connected' ? account.id : undefined;
  const reportConnected = useEffectEvent(onConnected);
  useEffect(() => {
    if (connectedId) reportConnected(connectedId);
  }, [connectedId]);

  return (
    <div
      ref={page}
      className={styles.page}
      role="dialog"
      aria-modal="true"
      aria-labelledby="linking-title"
      tabIndex={-1}
    >
      <BrandPanel />
      <div className={styles.side}>
        <header className="spread">
          <Button kind="plain" onClick={onLater}>
            ← 返回账号列表
          </Button>
          <span className="note">Kelvra出海，纵横商海</span>
        </header>
        <div className={styles.form}>
          <div className="stack" data-gap="tight">
            <h1 id="linking-title" className="page-title">
              关联 WhatsApp
            </h1>
            <NetworkLine network={network} />
          </div>
          {accounts.error && (
            <div className="spread">
              <AlertLine>账号读取失败：{accounts.error.message}</AlertLine>
              <Button size="small" onClick={() => accounts.refetch()}>
                重试读取账号
              </Button>
            </div>
          )}
          {isChoosing && <AccountChoice accounts={linkable} onChoose={choose} onNew={chooseNew} />}
          <LinkingForm linking={linking} network={network} />
          {capabilities?.officialOnly && <Button onClick={() => openSettings()}>配置账号</Button>}
        </div>
      </div>
    </div>
  );
}

function BrandPanel() {
  return (
    <section className={styles.brand}>
      <LoginHeroVideo />
      <img className={styles.logo} src={`${webBasePath}/logo-dark.png`} alt="Kelvra数智 KELVRA" />
      <div className={styles.words}>
        <p>让每一次沟通，连接新的商机</p>
        <h2>
          大卖全球，
          <br />
          从Kelvra开始
        </h2>
        <p>
          读懂客户的每一句话，
          <br />
          让对话、报价与跟进衔接起来。
        </p>
      </div>
    </section>
  );
}
