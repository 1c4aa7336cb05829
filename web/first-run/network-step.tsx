import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { apiClient } from '../api/api-client.ts';
import { allNew } from '../editing/merge-changes.ts';
import { NetworkTargetRow } from '../network/network-target-row.tsx';
import { showSavedNetwork } from '../network/saved-network.ts';
import { Button } from '../ui/button.tsx';
import { Field, Fields, Input } from '../ui/field.tsx';
import { StepForm, type StepProps } from './step-form.tsx';

/** Finds a way to WhatsApp, and keeps it. */
export function NetworkStep({ onDone, onLater }: StepProps) {
  const [proxyUrl, setProxyUrl] = useState('');
  const test = useMutation({ mutationFn: () => apiClient.testNetworkProxy({ proxyUrl, target: 'all' }) });
  const save = useMutation({
    mutationFn: () => apiClient.saveNetworkProxy(allNew({ proxyUrl })),
    onSuccess(saved) {
      showSavedNetwork(saved);
      onDone();
    },
  });
  const isReached = test.data?.results.some(({ target, ok }) => target === 'whatsapp' && ok);

  return (
    <StepForm
      title="先让 WhatsApp 连得上"
      note="连不上时通常需要代理；已经能连上就可以跳过。"
      isBusy={test.isPending || save.isPending}
      error={save.error ?? test.error}
      onSubmit={() => {
        save.reset();
        test.mutate();
      }}
      onLater={onLater}
      actions={
        <>
          <Button type="submit" busy={test.isPending}>
            {test.isPending ? '请稍等…' : '测试连通性'}
          </Button>
          <Button kind="primary" disabled={!isReached} busy={save.isPending} onClick={() => save.mutate()}>
            保存并下一步
          </Button>
          <Button onClick={onDone}>我用不上代理</Button>
        </>
      }
    >
      <Fields size="wide">
        <Field label="代理地址" hint="留空表示直连；支持 http://、https://、socks5://" span="two">
          <Input
            placeholder="http://127.0.0.1:7897"
            autoComplete="off"
            spellCheck={false}
            value={proxyUrl}
            onChange={({ target }) => {
              setProxyUrl(target.value);
              test.reset();
              save.reset();
            }}
          />
        </Field>
      </Fields>
      <NetworkTargetRow results={test.data?.results} />
    </StepForm>
  );
}
