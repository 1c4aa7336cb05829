import { useMutation, useQuery } from '@tanstack/react-query';
import { apiClient } from '../../api/api-client.ts';
import { queryClient } from '../../api/query-client.ts';
import { queryKeys } from '../../api/query-keys.ts';
import { queries } from '../../api/query-table.ts';
import { StatusLine } from '../../ui/notes.tsx';
import { LoadError } from '../../ui/placeholders.tsx';
import { ToggleRow } from '../../ui/toggle-row.tsx';

/** The owner's permission to use model services in private networks. */
export function AiEndpointAccessToggle() {
  const access = useQuery(queries.aiEndpointAccess);
  const save = useMutation({
    mutationFn: apiClient.saveAiEndpointAccess,
    onSuccess: (saved) => queryClient.setQueryData(queryKeys.aiEndpointAccess, saved),
  });
  const error = save.error ?? access.error;
  const isManaged = access.data?.managedByDeployment ?? false;

  function readAgain() {
    save.reset();
    access.refetch();
  }

  return (
    <section id="ai-endpoint-access" className="stack" data-gap="tight">
      {access.data && (
        <ToggleRow
          label="允许连接内网/私有地址的模型服务"
          checked={access.data.allowPrivateAiEndpoints}
          disabled={isManaged || save.isPending}
          onChange={save.mutate}
        />
      )}
      <p className="note">
        仅在你自建模型服务（如局域网
        Ollama）时打开；开着会让软件可以访问内网地址。只影响模型服务，产品网址抓取仍会拦截内网地址。
      </p>
      {isManaged && (
        <p className="note">当前部署已通过 ALLOW_PRIVATE_AI_ENDPOINTS 开启此权限；需修改部署配置才能关闭。</p>
      )}
      {save.isSuccess && <StatusLine tone="good">已保存，立即生效。</StatusLine>}
      {error && (
        <LoadError
          message={error.message}
          retryLabel="重新读取"
          busy={access.isFetching}
          onRetry={readAgain}
        />
      )}
    </section>
  );
}
