import type { networkProxySchema, networkTestSchema } from '../../../shared/network/network-inputs.ts';
import type { NetworkStatus, NetworkTestResult } from '../../../shared/network/network-status.ts';
import type {
  OperationSettings,
  operationSettingsSchema,
} from '../../../shared/operations/operation-settings.ts';
import type { UpdateStatus } from '../../../shared/operations/update-status.ts';
import type { Capabilities, Health } from '../../../shared/runtime/health.ts';
import type { RuntimeInformation } from '../../../shared/runtime/runtime-information.ts';
import type { queuedSendSchema, withdrawalSchema } from '../../../shared/sending/queue-inputs.ts';
import type { SendQueueStatus } from '../../../shared/sending/send-queue-status.ts';
import type { Merged } from '../../editing/merge-changes.ts';
import { type InputOf, request, withJson } from '../request.ts';

/** The program itself: whether it runs, how it reaches the outside, what it still has to send. */
export const runtimeRoutes = {
  ready: () => request<Health>('/health/ready'),
  health: () => request<Health>('/health'),
  capabilities: () => request<Capabilities>('/v1/capabilities'),
  runtimeInfo: () => request<RuntimeInformation>('/v1/workbench/runtime'),
  openLogDirectory: () => request('/v1/workbench/open-logs', { method: 'POST' }),

  operationStatus: () => request<SendQueueStatus>('/v1/workbench/operations'),
  saveOperationSettings: (settings: Merged<InputOf<typeof operationSettingsSchema>>) =>
    request<OperationSettings>('/v1/workbench/operations', withJson('PUT', settings)),
  retryQueuedSend: (id: string) =>
    request('/v1/workbench/send-queue/retry', withJson<typeof queuedSendSchema>('POST', { id })),
  resolveQueuedSend: (input: InputOf<typeof queuedSendSchema>) =>
    request('/v1/workbench/send-queue/retry', withJson('POST', input)),
  /** For a message whose turn has not come. */
  withdrawQueuedSend: (input: InputOf<typeof withdrawalSchema>) =>
    request('/v1/workbench/send-queue/withdraw', withJson('POST', input)),

  updateStatus: () => request<UpdateStatus>('/v1/workbench/updates'),
  checkUpdate: () => request<UpdateStatus>('/v1/workbench/updates/check', { method: 'POST' }),

  networkSettings: () => request<NetworkStatus>('/v1/network'),
  saveNetworkProxy: (route: Merged<InputOf<typeof networkProxySchema>>) =>
    request<NetworkStatus>('/v1/network', withJson('PUT', route)),
  testNetworkProxy: (input: InputOf<typeof networkTestSchema> = {}) =>
    request<{ results: NetworkTestResult[] }>('/v1/network/test', withJson('POST', input)),
};
