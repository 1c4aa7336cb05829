import type { ReactNode } from 'react';
import { Card, CardBody, Facts } from '../ui/card.tsx';
import { LatinText } from '../ui/latin-text.tsx';
import { AlertLine } from '../ui/notes.tsx';
import { useHealth, useRuntime } from './use-runtime.ts';

/** The ports and folders that are in use, which may differ from those that were asked for. */
export function RuntimeCard() {
  const { data: runtime, error } = useRuntime();
  const { data: server } = useHealth();
  const { storage } = runtime ?? {};
  const path = (folder: string | undefined) => (folder ? <LatinText text={folder} /> : '—');
  return (
    <Card title="当前服务" note="这里显示实际生效配置。端口或路径调整后需重启服务。">
      <CardBody>
        {error && <AlertLine>{error.message}</AlertLine>}
        <Facts
          facts={[
            [
              'API 端口',
              <Port
                key="api"
                port={runtime?.apiPort ?? server?.health.apiPort ?? '—'}
                requested={runtime?.requestedApiPort}
              />,
            ],
            [
              '控制台端口',
              <Port
                key="web"
                port={runtime?.webPort ?? (location.port || '默认')}
                requested={runtime?.webPort && runtime.requestedWebPort}
              />,
            ],
            ['数据库', path(storage?.database)],
            ['媒体存储', path(storage?.media)],
            ['头像缓存', path(storage?.avatars)],
            ['导入文档', path(storage?.imports)],
          ]}
        />
      </CardBody>
    </Card>
  );
}

function Port({ port, requested }: { port: ReactNode; requested: number | undefined }) {
  return (
    <>
      {port}
      {requested !== undefined && requested !== port && (
        <span className="text-attention">（{requested} 被占用，已顺延）</span>
      )}
    </>
  );
}
