import { isRecord } from "../../../../../shared/values.ts";

const CATEGORY_LABELS = new Map<unknown, string>([
  ["worker.transport", "worker transport failure"],
  ["worker.oom", "worker out-of-memory failure"],
]);

/**
 * One line on why a worker failed, from what the event of its failure says; nothing where it says nothing. It is for
 * lists of such events.
 */
export function describeWorkerFailure(data: Readonly<Record<string, unknown>>): string | undefined {
  const { error, message, errorDetails, failureDiagnostics } = data;
  const errorText = firstText(isRecord(error) ? error.message : undefined, error, message);
  const details = isRecord(errorDetails) ? errorDetails : {};
  const diagnostics = isRecord(failureDiagnostics) ? failureDiagnostics : {};
  const detail = firstText(details.message, details.inspect);
  const label = CATEGORY_LABELS.get(details.category ?? diagnostics.category);
  if (label && detail) return `${label}: ${detail}`;
  // What remains of an error that was turned into text carelessly.
  return (errorText === "[object Object]" ? undefined : errorText) ?? detail ?? label;
}

function firstText(...values: readonly unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value.trim() !== "");
}
