import { useEffect, useRef, useState } from 'react';
import { apiClient } from '../api/api-client.ts';
import { failureWords } from '../api/refusal-words.ts';
import { useShell } from '../shell/shell-context.ts';
import { Button } from '../ui/button.tsx';
import { Check } from '../ui/check.tsx';
import { Fold } from '../ui/fold.tsx';
import { AlertLine, Remark, StatusLine } from '../ui/notes.tsx';
import { Tabs } from '../ui/tabs.tsx';
import type { LinkingAccount } from './linking-account.ts';
import { storedLoginCountryCode } from './linking-storage.ts';
import { type NetworkCheck, NetworkPanel } from './network-check.tsx';
import { type LinkingMethod, PhoneLinkingSteps } from './phone-linking-steps.tsx';
import { PhoneMethod, type TypedPhone } from './phone-method.tsx';
import { secondsUntil } from './qr-countdown.ts';
import { QrMethod } from './qr-method.tsx';

/** Both ways to link, and what helps when neither works. */
export function LinkingForm({ linking, network }: { linking: LinkingAccount; network: NetworkCheck }) {
  const [method, setMethod] = useState<LinkingMethod>('phone');
  const [typed, setTyped] = useState<TypedPhone>(() => ({
    countryCode: storedLoginCountryCode(),
    text: '',
  }));
  const [isNetworkOpen, setIsNetworkOpen] = useState(false);
  const [routeChangedAt, setRouteChangedAt] = useState(0);
  const tabs = useRef<HTMLDivElement>(null);
  const { account } = linking;

  const { hasFailed } = network;
  useEffect(() => {
    if (hasFailed) setIsNetworkOpen(true);
  }, [hasFailed]);

  function changeMethod(next: LinkingMethod) {
    setMethod(next);
    // A login that goes on unseen costs nothing but a useless QR code.
    if (next === 'phone' && account) apiClient.pauseLogin(account.id).catch(() => {});
  }

  return (
    <>
      <div ref={tabs}>
        <Tabs
          label="登录方式"
          value={method}
          onChange={changeMethod}
          tabs={[
            { value: 'phone', label: '电话号码' },
            { value: 'qr', label: '二维码' },
          ]}
        >
          <div className="stack">
            {account?.connectionInfo?.finishingLink && (
              <StatusLine busy>已确认关联，正在完成登录…请稍候。</StatusLine>
            )}
            {method === 'phone' ? (
              <PhoneMethod linking={linking} typed={typed} onType={setTyped} />
            ) : (
              <QrMethod
                linking={linking}
                routeChangedAt={routeChangedAt}
                onSlow={() => setIsNetworkOpen(true)}
                onUsePhone={() => {
                  changeMethod('phone');
                  // The button that was pressed is about to go.
                  tabs.current?.querySelector<HTMLElement>('[role="tab"]')?.focus();
                }}
              />
            )}
            <Interruption linking={linking} />
            {account && !account.lastConnectedAt && (
              <p className="note">正在关联：{account.name} · 离开后可继续关联</p>
            )}
          </div>
        </Tabs>
      </div>
      <RiskNotice linking={linking} />
      <div>
        <PhoneLinkingSteps mode={method} />
        <Fold title="登录帮助">
          <p>
            手机 WhatsApp
            需已登录。扫码不可用时可切换电话号码关联；网络受限时检查代理。离开页面不会删除待关联账号。
          </p>
          <div>
            <Button
              size="small"
              aria-expanded={isNetworkOpen}
              onClick={() => setIsNetworkOpen(!isNetworkOpen)}
            >
              网络与代理设置
            </Button>
          </div>
        </Fold>
      </div>
      {isNetworkOpen && (
        <NetworkPanel
          network={network}
          onApplied={() => {
            setRouteChangedAt(Date.now());
            network.refetch();
          }}
        />
      )}
    </>
  );
}

/** What keeps the server from bringing the account online, as when its number is online under another one. */
function Interruption({ linking: { now, account } }: { linking: LinkingAccount }) {
  const { openSettings } = useShell();
  const { retryAt, retryAttempt, automaticStopped, needsPasskey } = account?.connectionInfo ?? {};
  const seconds = retryAt ? secondsUntil(retryAt, now) : 0;
  return (
    <>
      {seconds > 0 && (
        <p className="note">
          第 {retryAttempt} 次重试，{seconds} 秒后再试
        </p>
      )}
      {account?.status === 'degraded' && account.lastError && (!automaticStopped || needsPasskey) && (
        <AlertLine>{failureWords(account.lastError)}</AlertLine>
      )}
      {needsPasskey && (
        <div>
          <Button size="small" onClick={() => openSettings('connection', 'channels')}>
            了解官方通道
          </Button>
        </div>
      )}
    </>
  );
}

function RiskNotice({ linking: { risk, acceptRisk } }: { linking: LinkingAccount }) {
  return (
    <Remark tone="attention">
      <div className="stack" data-gap="tight">
        <p>非官方协议有封号风险，请勿群发或高频添加陌生人。</p>
        {risk === 'remembered' ? (
          <p>本账号已确认过风险</p>
        ) : (
          <Check checked={risk !== 'open'} onChange={(event) => acceptRisk(event.target.checked)}>
            我已了解上述风险
          </Check>
        )}
        {risk === 'not-remembered' && <p>本机暂时无法记住确认，下次关联需重新勾选。</p>}
      </div>
    </Remark>
  );
}
