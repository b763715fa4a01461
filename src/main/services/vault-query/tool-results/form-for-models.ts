import type { ProjectedToolResult } from "./projected-tool-result.ts";

const READ_AS_DATA: ReadonlySet<string> = new Set([
  ...["vault.search.lexical", "vault.query.filter", "vault.get.byIds", "vault.get.byUri", "vault.cite"],
  ...["block.hydrate.provenance", "block.hydrate.meaning", "block.hydrate.resources"],
  ...["block.resolveFile", "resource.resolveBytes"],
]);

const READ_AS_TEXT: ReadonlySet<string> = new Set([
  ...["vault.getDocument", "block.hydrate.content"],
  ...["block.hydrate.context", "navigation.blockHierarchy"],
  ...["vault.query.count", "vault.aggregate.temporal", "vault.aggregate.dimension"],
]);

/**
 * Where both forms of an answer say the same, the application's own models read one of them: whoever pays by token would
 * else pay twice. Nothing where they need both.
 */
export function formForModels(
  actionId: string,
): keyof Pick<ProjectedToolResult, "structuredContent" | "text"> | undefined {
  if (READ_AS_TEXT.has(actionId)) return "text";
  return READ_AS_DATA.has(actionId) ? "structuredContent" : undefined;
}
