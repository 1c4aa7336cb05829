/** A number that nobody had to type, and where it came from. */
export interface ResolvedValue {
  /** Absent when it is missing. */
  value?: number;
  source: 'override' | 'api' | 'builtin' | 'missing';
  note?: string;
  warning?: string;
}

/** What the user typed goes before what a service said, and that before an estimate of ours. */
export function resolveValue(
  override: number | null | undefined,
  fromService: ResolvedValue | null | undefined,
  builtin: ResolvedValue | null | undefined,
): ResolvedValue {
  if (override !== null && override !== undefined) {
    return { value: override, source: 'override', note: '你填写的值' };
  }
  return fromService ?? builtin ?? { source: 'missing', warning: '缺少该参数，报价可能不准确' };
}

export function isUsable(resolved: ResolvedValue | null | undefined): boolean {
  return Boolean(resolved && resolved.source !== 'missing');
}
