import { useMutation } from '@tanstack/react-query';
import { RotateCw } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { LOGIN_NETWORK_HINT_MS, LOGIN_NO_QR_MS } from '../../shared/accounts/network.ts';
import { apiClient } from '../api/api-client.ts';
import { useCapabilities } from '../api/queries.ts';
import { Button, TextButton } from '../ui/button.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import styles from './account-linking-page.module.css';
import { showAccount } from './cached-accounts.ts';
import { type LinkingAccount, useIsThere } from './linking-account.ts';
import { qrCountdown } from './qr-countdown.ts';

interface QrMethodProps {
  linking: LinkingAccount;
  /** When the way to WhatsApp was last changed: whoever waits for a code waits anew. */
  routeChangedAt: number;
  /** No code comes: the network may be why. */
  onSlow: () => void;
  onUsePhone: () => void;
}

/** Links with a code that the phone scans. The server brings it, and new ones after it, with the account. */
export function QrMethod({ linking, routeChangedAt, onSlow, onUsePhone }: QrMethodProps) {
  const { now, account, ensureAccount, isReady, risk } = linking;
  const { data: capabilities } = useCapabilities();
  const isThere = useIsThere();
  const [askedAt, setAskedAt] = useState<number>();

  const login = useMutation({
    async mutationFn() {
      const { id, status } = await ensureAccount();
      if (!isThere()) throw new Error('关联方式已改变，请使用当前方式继续');
      if (status === 'connected') return;
      const asked = await apiClient.refreshLogin(id);
      if (isThere()) await showAccount(asked);
    },
  });

  function askForCode() {
    setAskedAt(Date.now());
    login.mutate();
  }

  const officialOnly = capabilities?.officialOnly === true;
  const canAsk = isReady && !officialOnly;
  const askFirst = useEffectEvent(askForCode);
  const isDue = canAsk && capabilities !== undefined && askedAt === undefined;
  useEffect(() => {
    if (isDue) askFirst();
  }, [isDue]);

  // The code of an earlier try leads nowhere as soon as another is asked for.
  const isEarlier = askedAt === undefined || login.isPending;
  const image = risk === 'open' || isEarlier ? null : account?.qrDataUrl;
  const isWaiting = askedAt !== undefined && canAsk && !image;
  const waited = isWaiting ? now - Math.max(askedAt, routeChangedAt) : 0;
  const isSlow = waited >= LOGIN_NETWORK_HINT_MS;
  const hasStopped = waited >= LOGIN_NO_QR_MS;
  const reportSlow = useEffectEvent(onSlow);
  useEffect(() => {
    if (isSlow) reportSlow();
  }, [isSlow]);

  const accountId = account?.id;
  useEffect(() => {
    // When this fails, the server goes on trying, which does no harm.
    if (hasStopped && accountId) apiClient.pauseLogin(accountId, true).then(showAccount, () => {});
  }, [hasStopped, accountId]);

  const error = login.submittedAt > routeChangedAt ? login.error : null;
  const isTrying = isWaiting && !hasStopped && !error;
  const { remaining, ended } = qrCountdown(account?.connectionInfo, now);
  return (
    <div className="stack">
      <div className={styles.qr}>
        {image && <img src={image} alt="WhatsApp 登录二维码" />}
        {image && ended && (
          <button type="button" disabled={!canAsk || login.isPending} onClick={askForCode}>
            <RotateCw size={20} />
            <span className="strong">二维码已失效</span>
            <span>点击重新获取</span>
          </button>
        )}
        {!image && (
          <StatusLine busy={isTrying}>{missingCode(linking, { officialOnly, isTrying })}</StatusLine>
        )}
      </div>
      <div className="spread">
        <span className="note">打开手机 WhatsApp → 已关联设备 → 关联设备</span>
        {image && (
          <span className={remaining !== undefined && remaining <= 5 ? 'note text-attention' : 'note'}>
            {ended && '本次关联已结束，请刷新二维码'}
            {!ended && (remaining === undefined ? '正在同步二维码有效期…' : `可扫码时间 ${remaining}s`)}
          </span>
        )}
      </div>
      {image && !ended && account?.connectionInfo?.codeRenewed && (
        <StatusLine tone="attention">WhatsApp 更换了二维码，请用手机再扫一次。</StatusLine>
      )}
      {hasStopped && <StatusLine tone="attention">已停止自动重试，请检查网络和代理后重试。</StatusLine>}
      {isSlow && !hasStopped && (
        <StatusLine tone="attention">暂未获取二维码，可检查网络设置或使用电话号码关联。</StatusLine>
      )}
      {error && <AlertLine>{error.message}</AlertLine>}
      <div className="spread">
        <Button disabled={!canAsk} busy={login.isPending} onClick={askForCode}>
          {login.isPending && '正在获取…'}
          {!login.isPending && (hasStopped ? '重试' : '刷新二维码')}
        </Button>
        <TextButton onClick={onUsePhone}>扫码报错？改用电话号码关联</TextButton>
      </div>
    </div>
  );
}

/** Why no code is shown. */
function missingCode(
  { firstStep }: LinkingAccount,
  { officialOnly, isTrying }: { officialOnly: boolean; isTrying: boolean },
): string {
  if (officialOnly) return '当前使用官方通道';
  if (firstStep) return firstStep;
  return isTrying ? '正在获取二维码' : '暂未获取二维码';
}
