/** Whether an error carries one of these codes of the system, such as "ENOENT". */
export function hasErrorCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof Error && 'code' in error && codes.includes(String(error.code));
}
