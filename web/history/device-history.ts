import { apiClient } from '../api/api-client.ts';

interface DeviceHistoryAnswer {
  message: string;
}

const running = new Map<string, Promise<DeviceHistoryAnswer>>();

/**
 * Asks the phone of an account for its earlier chats: all of them, or more of the given ones. An account asks for one
 * thing at a time, and who asks again meanwhile gets the same answer.
 */
export function requestDeviceHistory(
  accountId: string,
  conversationIds?: readonly string[],
): Promise<DeviceHistoryAnswer> {
  const current = running.get(accountId);
  if (current) return current;
  const request = (
    conversationIds ? requestEarlier(conversationIds) : apiClient.requestInitialHistory(accountId)
  ).finally(() => running.delete(accountId));
  running.set(accountId, request);
  return request;
}

/** One conversation that fails doesn't keep the others from being asked for. */
async function requestEarlier(conversationIds: readonly string[]): Promise<DeviceHistoryAnswer> {
  const answers: string[] = [];
  for (const id of conversationIds) {
    try {
      await apiClient.requestEarlierHistory(id);
      answers.push('已提交');
    } catch (error) {
      answers.push((error instanceof Error && error.message) || '请求失败');
    }
  }
  return { message: answers.join('；') };
}
