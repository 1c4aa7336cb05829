import type { Feedback } from './use-feedback.ts';

export async function copyPhone(phone: string, feedback: Feedback): Promise<void> {
  try {
    await navigator.clipboard.writeText(phone);
    feedback.succeed('手机号已复制');
  } catch {
    feedback.fail({ message: '复制失败，请手动复制号码' });
  }
}
