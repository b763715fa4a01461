/** The text by which file events tell of an error. Redacted, it holds neither the message nor a path. */
export function formatEventError(error: unknown, redact: boolean): string {
  if (!(error instanceof Error)) return redact ? "UnknownError" : String(error);
  if (!redact) return error.message;
  return "code" in error && error.code ? `${error.name} (${error.code})` : error.name;
}
