/** All that is logged of a failure here: its message could quote a key. */
export function errorNameOf(error: unknown): string {
  return error instanceof Error ? error.name : "UnknownError";
}
