import type {
  NetworkMode,
  NetworkStatus,
  NetworkTestResult,
} from '../../../shared/network/network-status.ts';
import type { OperationSettings } from '../../../shared/operations/operation-settings.ts';
import type { UpdateStatus } from '../../../shared/operations/update-status.ts';
import type { Capabilities, Health } from '../../../shared/runtime/health.ts';
import type { RuntimeInformation } from '../../../shared/runtime/runtime-information.ts';
import type { SendQueueStatus } from '../../../shared/sending/send-queue-status.ts';
import { request, withJson } from '../request.ts';

interface NetworkTest {
  proxyUrl?: string;
  mode?: NetworkMode;
  target?: 'all' | 'whatsapp';
}

/** The program itself: whether it runs, how it reaches the outside, what it still has to send. */
export const runtimeRoutes = {
  ready: () => request<Health>('/health/ready'),
  health: () => request<Health>('/health'),
  capabilities: () => request<Capabilities>('/v1/capabilities'),
  runtimeInfo: () => request<RuntimeInformation>('/v1/workbench/runtime'),
  openLogDirectory: () => request('/v1/workbench/open-logs', { method: 'POST' }),

  sendQueue: () => request<SendQueueStatus>('/v1/workbench/operations'),
  saveOperationSettings: (settings: OperationSettings) =>
    request<OperationSettings>('/v1/workbench/operations', withJson('PUT', settings)),
  retryQueuedSend: (id: string) => request('/v1/workbench/send-queue/retry', withJson('POST', { id })),
  resolveQueuedSend: (input: { id: string; action: 'resend' | 'mark-sent' | 'dismiss' }) =>
    request('/v1/workbench/send-queue/retry', withJson('POST', input)),
  /** For a message whose turn has not come. */
  withdrawQueuedSend: (input: { accountId: string; clientMessageId: string }) =>
    request('/v1/workbench/send-queue/withdraw', withJson('POST', input)),

  updateStatus: () => request<UpdateStatus>('/v1/workbench/updates'),
  checkUpdate: () => request<UpdateStatus>('/v1/workbench/updates/check', { method: 'POST' }),

  networkSettings: () => request<NetworkStatus>('/v1/network'),
  /** Without a mode the address is the user's own proxy, and an empty one a direct connection. */
  saveNetworkProxy: (proxyUrl: string, mode?: NetworkMode) =>
    request<NetworkStatus>('/v1/network', withJson('PUT', { proxyUrl, mode })),
  testNetworkProxy: (input: NetworkTest = {}) =>
    request<{ results: NetworkTestResult[] }>('/v1/network/test', withJson('POST', input)),
};
