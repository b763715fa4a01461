import type { StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";

/** A call that was cut short leaves no receipt, and nobody knows what it has done. */
export function mayHaveWritten(
  { toolName, invocationReceipt, durationMs, error }: StepToolResult,
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
): boolean {
  const sideEffectClass = catalog.getByProviderName(toolName)?.sideEffectClass;
  if (!sideEffectClass) return error === null;
  if (sideEffectClass === "read") return false;
  if (!invocationReceipt) return durationMs > 0;
  // Every other gate has kept it from writing, or it gave up itself.
  const { gate } = invocationReceipt;
  return gate === undefined || gate === "output-validation";
}
