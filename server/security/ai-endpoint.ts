import { isIP } from 'node:net';
import { chatCompletionsEndpoint } from '../../shared/ai-models/chat-completions-endpoint.ts';
import type { AiEndpointAccess } from '../../shared/ai-models/model-inputs.ts';
import { DomainError } from '../../shared/domain-error.ts';
import { publicWebAddress } from './public-address.ts';

const PRIVATE_MODEL_ENDPOINT_MESSAGE =
  '这个地址指向内网（如 192.168.x.x），已拦截。若这是你自建的模型服务，请在 设置 → 翻译与 AI → 模型管理底部 打开「允许连接内网/私有地址的模型服务」。';

/** What the deployment allows to everybody. */
interface DeploymentAccess {
  allowPrivateAiEndpoints: boolean;
}

/** Where owners say what they allow for themselves. */
interface OwnerAccess {
  getPrivateAiEndpointsAllowed(owner: string): Promise<boolean>;
}

/** The address to call for a model service. Only the host as it is written counts: no name is resolved. */
export function modelEndpoint(baseUrl: string, allowPrivate = false): string {
  const endpoint = chatCompletionsEndpoint(baseUrl);
  if (allowPrivate) return endpoint;
  const { protocol, hostname } = new URL(endpoint);
  if (isPrivateHost(hostname.replace(/^\[|\]$|\.+$/g, ''))) {
    throw new DomainError('AI_ENDPOINT_PRIVATE', 409, PRIVATE_MODEL_ENDPOINT_MESSAGE);
  }
  if (protocol === 'http:') throw new DomainError('AI_ENDPOINT_INVALID', 409, 'Base URL 必须使用 HTTPS');
  return endpoint;
}

function isPrivateHost(host: string): boolean {
  return /(^|\.)localhost$|\.local$/.test(host) || (isIP(host) !== 0 && !publicWebAddress(host));
}

export async function aiEndpointAccess(
  config: DeploymentAccess,
  repository: OwnerAccess,
  owner: string,
): Promise<AiEndpointAccess> {
  const managedByDeployment = config.allowPrivateAiEndpoints;
  const allowPrivateAiEndpoints =
    managedByDeployment || (await repository.getPrivateAiEndpointsAllowed(owner));
  return { allowPrivateAiEndpoints, managedByDeployment };
}

/** `modelEndpoint` under what the owner may do now, whatever was allowed when the address was stored. */
export async function validateAiEndpoint(
  owner: string,
  baseUrl: string,
  config: DeploymentAccess,
  repository: OwnerAccess,
): Promise<string> {
  const { allowPrivateAiEndpoints } = await aiEndpointAccess(config, repository, owner);
  return modelEndpoint(baseUrl, allowPrivateAiEndpoints);
}
