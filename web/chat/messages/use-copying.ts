import { useEffect, useState } from 'react';

const NOTICE_MS = 3000;

/** Copies text of a message, and tells for a moment whether the system took it. */
export function useCopying() {
  const [copied, setCopied] = useState<{ messageId: string; hasFailed: boolean }>();

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(undefined), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy(messageId: string, text: string): Promise<void> {
    try {
      await navigator.clipboard.writeText(text);
      setCopied({ messageId, hasFailed: false });
    } catch {
      setCopied({ messageId, hasFailed: true });
    }
  }

  return { copied, copy };
}
