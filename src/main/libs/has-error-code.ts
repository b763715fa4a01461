/** Whether the system gave one of these reasons for a failure, such as "ENOENT". */
export function hasErrorCode(error: unknown, ...codes: readonly string[]): boolean {
  return error instanceof Error && "code" in error && codes.includes(String(error.code));
}
