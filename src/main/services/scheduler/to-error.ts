/**
 * Passes an Error through with its stack and wraps any other thrown value as text.
 */
export function toError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
