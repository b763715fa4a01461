import { isRecord, parseRecord } from "../../../../../shared/values.ts";

/** What a model server says of itself. */
export type ServerHealth =
  | { readonly state: "ok" | "unavailable" }
  | { readonly state: "loading"; readonly message: string }
  | { readonly state: "error"; readonly message: string; readonly cause?: string };

const HTTP_NOT_FOUND = 404;
const HTTP_LATER = [425, 503];

export function readHealth(status: number, body: string): ServerHealth {
  if (status === HTTP_NOT_FOUND) return { state: "unavailable" };
  const report = describe(body);
  const isLoading = /\bload/i.test(report);
  if (status >= 200 && status < 300) {
    if (/\b(?:error|fail)/i.test(report)) {
      return { state: "error", message: "Managed runtime health reported an error state.", cause: body };
    }
    return isLoading ? { state: "loading", message: body } : { state: "ok" };
  }
  const message = `Managed runtime health returned HTTP ${status}.`;
  return isLoading || HTTP_LATER.includes(status)
    ? { state: "loading", message: body || message }
    : { state: "error", message, cause: body };
}

/** The server answers {"status": "loading model"}, or {"error": {"message": "Loading model"}}. */
function describe(body: string): string {
  const { status, error } = parseRecord(body) ?? { status: body };
  if (isRecord(error)) return `${error.message ?? "error"}`;
  return error ? `error: ${error}` : `${status ?? ""}`;
}
