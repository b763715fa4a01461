/*
 * Groups catalog entries by OpenAI namespace and maps each qualified name back to its action.
 */
import type { ToolCatalogEntry } from "../catalog/tool-catalog-entry.ts";
import type { OpenAINamespaces } from "./provider-tool-call-plan.ts";

export function describeOpenAINamespaces(entries: readonly ToolCatalogEntry[]): OpenAINamespaces {
  const ordered = entries.toSorted((a, b) => (a.openai.qualifiedName < b.openai.qualifiedName ? -1 : 1));
  // Grouping keeps the sorted order, so functionNames and actionIds line up by index, and the
  // result doesn't depend on the order of the entries.
  const groups = [...Map.groupBy(ordered, ({ openai }) => openai.namespace)];
  return {
    namespaces: groups
      .toSorted(([a], [b]) => (a < b ? -1 : 1))
      .map(([namespace, members]) => ({
        namespace,
        functionNames: members.map(({ openai }) => openai.functionName),
        actionIds: members.map(({ actionId }) => actionId),
      })),
    qualifiedNameToActionId: new Map(entries.map(({ openai, actionId }) => [openai.qualifiedName, actionId])),
  };
}
