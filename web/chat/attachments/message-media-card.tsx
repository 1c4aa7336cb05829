import { useMutation } from '@tanstack/react-query';
import { File, Film, Image, ExternalLink as OpenIcon } from 'lucide-react';
import type { Message, Provider } from '../../../shared/types.ts';
import { apiClient } from '../../api/api-client.ts';
import { formatBytes } from '../../format/bytes.ts';
import { Button, ExternalLink } from '../../ui/button.tsx';
import { LatinText } from '../../ui/latin-text.tsx';
import styles from './message-media-card.module.css';

const mediaTypes = ['image', 'video', 'audio', 'file'];

/** The attachment of a message: shown, to be opened, or to be asked for again from the linked phone. */
export function MessageMediaCard({ message, provider }: { message: Message; provider: Provider }) {
  const { id, messageType, media, imported } = message;
  // Other channels have no phone to ask, and no phone knows a message by what an export says of it.
  const isRecoverable = provider === 'whatsapp_web' && !imported;
  const recover = useMutation({ mutationFn: () => apiClient.recoverMessageMedia(id) });
  const note = recover.error?.message ?? (recover.data && '已请求手机恢复，收到后会自动显示');
  const recoverButton = isRecoverable && (
    <Button
      size="small"
      title="从已关联手机恢复附件"
      busy={recover.isPending}
      onClick={() => recover.mutate()}
    >
      {recover.isPending ? '请求中' : '恢复附件'}
    </Button>
  );

  if (!media) {
    if (!mediaTypes.includes(messageType)) return null;
    return (
      <FileCard type={messageType} name="附件未保存" action={recoverButton}>
        {note ?? `此消息接收时未下载附件${isRecoverable ? '，可从手机恢复' : ''}`}
      </FileCard>
    );
  }

  const { sizeBytes, available, expiresAt } = media;
  // With signs that turn the direction of reading, a customer's "fdp.exe" would show as "exe.pdf".
  const fileName = media.fileName.replace(/[\u202a-\u202e\u2066-\u2069]/g, '');
  const address = apiClient.mediaUrl(id);
  if (available && messageType === 'image') {
    return (
      <ExternalLink href={address}>
        <img className={styles.picture} src={address} alt={fileName} loading="lazy" />
      </ExternalLink>
    );
  }
  if (available && messageType === 'video') {
    return (
      // biome-ignore lint/a11y/useMediaCaption: what customers film has no captions.
      <video className={styles.picture} src={address} controls preload="metadata" aria-label={fileName} />
    );
  }
  const keeping = expiresAt ? `保留至 ${expiresAt.slice(0, 10)}` : (note ?? '可下载');
  return (
    <FileCard
      type={messageType}
      name={fileName}
      action={
        available ? (
          <ExternalLink href={address} title="打开附件" aria-label={`打开附件 ${fileName}`}>
            <OpenIcon />
          </ExternalLink>
        ) : (
          recoverButton
        )
      }
    >
      {formatBytes(sizeBytes)} · {available ? keeping : (note ?? '附件尚未下载或本地副本已清理')}
    </FileCard>
  );
}

interface FileCardProps {
  type: string;
  name: string;
  action: React.ReactNode;
  children: React.ReactNode;
}

function FileCard({ type, name, action, children }: FileCardProps) {
  const Icon = { image: Image, video: Film }[type] ?? File;
  return (
    <div className={styles.file}>
      <Icon size={24} />
      <div className="grow">
        <p className="clip" title={name}>
          <LatinText text={name} />
        </p>
        <p className="note">{children}</p>
      </div>
      {action}
    </div>
  );
}
