import { useQuery } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { queries } from '../../api/query-table.ts';
import { useAttachmentDrop } from '../../chat/attachments/use-attachment-drop.ts';
import { ModelRequiredNotice } from '../../settings/ai-models/model-required-notice.tsx';
import { Button } from '../../ui/button.tsx';
import { DropZone } from '../../ui/drop-zone.tsx';
import { Field, Input } from '../../ui/field.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { SkeletonList } from '../../ui/placeholders.tsx';

interface SourceProps {
  busy: boolean;
  error: Error | null;
  onReceive: (source: File | string) => void;
}

/** A table is read as it is; of everything else a model makes products. */
export function ProductFileSource({ busy, error, onReceive }: SourceProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [file, setFile] = useState<File>();
  const { data: models, error: modelsError } = useQuery(queries.productIntakeProviders);
  const model = models?.providers.find(({ id }) => id === models.defaultProviderId);
  const { zone, isDragging } = useAttachmentDrop<HTMLDivElement>({
    enabled: !busy,
    onFiles: ([dropped]) => setFile(dropped),
    onError: () => {},
  });
  const canRead = file && (model || /\.(xlsx|csv)$/i.test(file.name));
  const failure = error ?? modelsError;
  return (
    <>
      <DropZone
        ref={zone}
        over={isDragging}
        title={file?.name ?? '上传产品资料'}
        note="XLSX / CSV 先映射列；PDF / 图片使用默认模型抽取字段。"
      >
        <Button disabled={busy} onClick={() => chooser.current?.click()}>
          选择文件
        </Button>
        <input
          ref={chooser}
          hidden
          type="file"
          aria-label="产品资料"
          accept=".xlsx,.csv,.pdf,.png,.jpg,.jpeg,.webp"
          onChange={({ target }) => {
            setFile(target.files?.[0]);
            // The same file can be chosen again.
            target.value = '';
          }}
        />
      </DropZone>
      {model && <p className="note">默认模型：{model.name}</p>}
      <ModelRequiredNotice />
      {failure && <AlertLine>{failure.message}</AlertLine>}
      <div className="row">
        <Button kind="primary" busy={busy} disabled={!canRead} onClick={() => file && onReceive(file)}>
          {busy ? '正在读取资料…' : '读取并预览'}
        </Button>
      </div>
      {busy && <Waiting>正在读取资料；PDF / 图片识别可能需要一些时间…</Waiting>}
    </>
  );
}

export function ProductWebSource({ busy, error, onReceive }: SourceProps) {
  const [address, setAddress] = useState('');
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        event.preventDefault();
        onReceive(address.trim());
      }}
    >
      <Field label="粘贴具体产品页" hint="抓取标题、描述、规格和图片；价格留空，需人工填写。">
        <Input
          autoFocus
          required
          type="url"
          placeholder="https://example.com/products/pump-200"
          disabled={busy}
          value={address}
          onChange={(event) => setAddress(event.target.value)}
        />
      </Field>
      {error && <AlertLine>{error.message}</AlertLine>}
      <div className="row">
        <Button type="submit" kind="primary" busy={busy} disabled={!address.trim()}>
          {busy ? '正在抓取，最长 15 秒…' : '抓取并生成草稿'}
        </Button>
      </div>
      {busy && <Waiting>正在读取产品页…</Waiting>}
    </form>
  );
}

/** Holds the place of what will come. */
function Waiting({ children }: { children: string }) {
  return (
    <>
      <StatusLine busy>{children}</StatusLine>
      <SkeletonList rows={3} label={children} />
    </>
  );
}
