/** Services switch their models off after a year or so. */
export const UNKNOWN_MODEL = '服务商没有这个模型，可能已下线，请更换模型名';

/** What it means that a model service refused a request, by its HTTP status. */
export function modelRefusalText(status: number): string {
  if (status === 401 || status === 403) return '模型认证失败，请检查密钥与权限';
  if (status === 402) return '模型额度或余额不足，请检查服务商账户';
  if (status === 429) return '模型请求受到限流，请稍后重试';
  return status >= 500 ? '模型服务暂时不可用' : '模型不接受当前请求，请检查接口与模型兼容性';
}
