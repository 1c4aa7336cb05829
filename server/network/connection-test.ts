import { type Dispatcher, fetch } from 'undici';
import type { NetworkTarget, NetworkTestResult } from '../../shared/network/network-status.ts';

/** Asks once for a page of the target. A failure is a result too, in words that tell the user what to do. */
export async function testConnection(test: {
  target: NetworkTarget;
  url: string;
  /** Without one, the direct way is tested. */
  dispatcher: Dispatcher | undefined;
  limitMs: number;
}): Promise<NetworkTestResult> {
  const { target, url, dispatcher, limitMs } = test;
  const startedAt = performance.now();
  const outcome = await statusOf(url, dispatcher, limitMs).then(
    (status) => answered(target, status),
    (error: unknown) => ({ ok: false, message: noAnswerMessage(isTimeout(error), dispatcher !== undefined) }),
  );
  return { target, url, ...outcome, elapsedMs: Math.round(performance.now() - startedAt) };
}

async function statusOf(url: string, dispatcher: Dispatcher | undefined, limitMs: number): Promise<number> {
  try {
    const signal = AbortSignal.timeout(limitMs);
    const response = await fetch(url, { redirect: 'manual', signal, ...(dispatcher && { dispatcher }) });
    await response.body?.cancel();
    return response.status;
  } catch (error) {
    const reason = innermost(error);
    // A proxy that wants a login refuses the tunnel itself, and the client tells its status only in the text.
    if (reason instanceof Error && reason.message.startsWith('Proxy response (407)')) return 407;
    throw reason;
  }
}

function innermost(error: unknown): unknown {
  return error instanceof Error && error.cause ? innermost(error.cause) : error;
}

function answered(target: NetworkTarget, status: number) {
  // The Graph API refuses a request without a token, but it was reached.
  const ok = (status >= 200 && status < 400) || (target === 'meta' && (status === 400 || status === 401));
  if (ok) return { ok, status, message: `已连通（HTTP ${status}）` };
  return { ok, status, message: `服务返回 HTTP ${status}${status === 407 ? '，请检查代理凭据' : ''}` };
}

function noAnswerMessage(isTimeout: boolean, isProxied: boolean): string {
  if (isTimeout) {
    return isProxied ? '访问超时，请检查代理是否可用' : '直连超时，当前网络可能需要代理';
  }
  return isProxied
    ? '代理不可用，请确认地址、端口和代理程序'
    : '无法连接，网络可能需要代理或目标服务暂时异常';
}

function isTimeout(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return error.name === 'TimeoutError' || ('code' in error && String(error.code).includes('TIMEOUT'));
}
