/** Whether there is evidence that the message left. A row in any other state must never be taken for a sent one. */
export function confirmedSend(
  message: { status: string; providerMessageId?: string | null | undefined } | null | undefined,
): boolean {
  if (!message) return false;
  if (message.status === 'accepted') return Boolean(message.providerMessageId);
  return message.status === 'sent' || message.status === 'delivered' || message.status === 'read';
}

/** Whether an unconfirmed message could be with the customer all the same. */
export function mayHaveLeft(message: { status: string; providerMessageId: string | null } | null): boolean {
  if (!message || message.status === 'queued') return false;
  return message.status !== 'failed' || Boolean(message.providerMessageId);
}

/** The words for a message that is not a confirmed send, for which `accepted` counts as in doubt. */
export function sendStateText(status: string): string {
  switch (status) {
    case 'failed':
      return '发送失败，可重试';
    case 'unknown':
    case 'accepted':
      return '发送状态未确认，请人工核对';
    case 'sending':
      return '发送中';
    case 'queued':
      return '等待发送';
    default:
      return '已发送';
  }
}
