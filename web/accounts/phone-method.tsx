import { useMutation } from '@tanstack/react-query';
import { Check, Copy } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { Button } from '../ui/button.tsx';
import { Field, Input } from '../ui/field.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { Select } from '../ui/select.tsx';
import styles from './account-linking-page.module.css';
import { type LinkingAccount, useIsThere } from './linking-account.ts';
import { saveLoginCountryCode } from './linking-storage.ts';
import { loginCountryCodes, loginPhonePlaceholder, normalizeLoginPhone } from './login-phone.ts';
import { secondsUntil } from './qr-countdown.ts';

/** What was typed; it stays while the user looks at the other method. */
export interface TypedPhone {
  countryCode: string;
  text: string;
}

interface PhoneMethodProps {
  linking: LinkingAccount;
  typed: TypedPhone;
  onType: (typed: TypedPhone) => void;
}

/** Links with a code that the user types on the phone. */
export function PhoneMethod({ linking, typed, onType }: PhoneMethodProps) {
  const { now, account, linkable = [], ensureAccount, isReady, firstStep } = linking;
  const isThere = useIsThere();
  const phone = normalizeLoginPhone(typed.countryCode, typed.text);

  const pairing = useMutation({
    async mutationFn(wanted: string) {
      const isTaken = linkable.some(
        (other) => other.id !== account?.id && digits(other.phone) === digits(wanted),
      );
      if (isTaken) throw new Error('此号码已有账号，请返回账号列表继续使用原账号，避免重复建档。');
      const { id } = await ensureAccount();
      if (!isThere()) throw new Error('关联方式已改变，请使用当前方式继续');
      const code = await apiClient.pairingCode(id, wanted);
      // What the page knows of the login is older than the code and would say that it has ended.
      await queryClient.invalidateQueries({ queryKey: queryKeys.accounts });
      return code;
    },
  });

  const { connectionInfo } = account ?? {};
  const pair = pairing.data;
  const remaining = pair ? secondsUntil(pair.expiresAt, now) : 0;
  const hasEnded = pair !== undefined && (remaining === 0 || connectionInfo?.automaticStopped === true);
  if (pair && !hasEnded) return <PairingCode code={pair.code} remaining={remaining} />;

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (phone && isReady && !pairing.isPending) pairing.mutate(phone);
  }

  const isWrong = typed.text.trim() !== '' && !phone;
  return (
    <form className="stack" onSubmit={submit}>
      <p className="soft">选择国家后填写手机号，也可直接粘贴带 + 的完整号码。</p>
      <div className="stack" data-gap="tight">
        <div className={styles.number}>
          <Field label="国家/地区">
            <Select
              value={typed.countryCode}
              onChange={(event) => {
                saveLoginCountryCode(event.target.value);
                onType({ ...typed, countryCode: event.target.value });
              }}
            >
              {loginCountryCodes.map(({ code, region }) => (
                <option key={code} value={code}>
                  {code} {region}
                </option>
              ))}
            </Select>
          </Field>
          <Field label="WhatsApp 手机号">
            <Input
              type="tel"
              autoComplete="tel"
              maxLength={40}
              placeholder={loginPhonePlaceholder(typed.countryCode)}
              value={typed.text}
              aria-invalid={isWrong || undefined}
              aria-describedby="login-phone-note"
              onChange={(event) => onType({ ...typed, text: event.target.value })}
            />
          </Field>
        </div>
        <p id="login-phone-note" className={styles.numberNote} data-wrong={isWrong || undefined}>
          {phone && (
            <>
              将关联号码：
              <span className="strong">
                <LatinText text={phone} />
              </span>
              {firstStep && ` · ${firstStep}`}
            </>
          )}
          {isWrong && '号码不完整，请核对区号和手机号；完整国际号码应以 + 开头。'}
        </p>
      </div>
      <Button
        type="submit"
        kind="primary"
        size="large"
        disabled={!phone || !isReady}
        busy={pairing.isPending}
      >
        {hasEnded ? '重新生成配对码' : '生成配对码'}
      </Button>
      {hasEnded && !connectionInfo?.finishingLink && !connectionInfo?.needsPasskey && (
        <AlertLine>配对码已过期或关联中断，请重新生成。</AlertLine>
      )}
      {pairing.error && <AlertLine>{pairing.error.message}</AlertLine>}
      <p className="note">
        生成后，在手机 WhatsApp 的“关联设备 → 用电话号码关联”中输入配对码；这不是短信验证码。
      </p>
    </form>
  );
}

function PairingCode({ code, remaining }: { code: string; remaining: number }) {
  const [isCopied, setIsCopied] = useState(false);
  const copy = () =>
    navigator.clipboard.writeText(code).then(
      () => setIsCopied(true),
      () => {},
    );
  return (
    <div className="stack">
      <p className="soft">在手机 WhatsApp 中输入这组配对码</p>
      <p className={styles.code}>
        {code.slice(0, 4)}-{code.slice(4)}
      </p>
      <div className="spread">
        <Button onClick={copy}>
          {isCopied ? <Check /> : <Copy />}
          {isCopied ? '已复制' : '复制配对码'}
        </Button>
        <span className="note">有效期 {remaining}s</span>
      </div>
    </div>
  );
}

function digits(phone: string | null): string {
  return phone?.replace(/\D/g, '') ?? '';
}
