import type { StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import { mayHaveWritten } from "./may-have-written.ts";

/** The names of the actions by which a run has changed something, or may have. */
export function listChanges(
  steps: readonly { readonly toolResults: readonly StepToolResult[] }[],
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
): string[] {
  const changes = steps
    .flatMap(({ toolResults }) => toolResults)
    .filter((result) => mayHaveWritten(result, catalog))
    .flatMap(({ toolName }) => catalog.getByProviderName(toolName)?.name ?? []);
  return [...new Set(changes)];
}
