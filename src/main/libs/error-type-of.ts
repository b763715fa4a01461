/** The class of a failure: all that may be logged where its message could carry a secret. */
export function errorTypeOf(error: unknown): string {
  return error instanceof Error ? error.constructor.name : "Unknown";
}
