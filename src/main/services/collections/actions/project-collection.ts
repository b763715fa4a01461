import { isRecord } from "../../../../../shared/values.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { projectEscapedResult } from "../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";
import type { CollectionSource } from "../resolution/governed-collection.ts";
import { tellEntry } from "../resolution/tell-entry.ts";

/** The receipt names every source that the caller may read, and nothing that a model has to know. */
export function projectCollection(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const { receipt, ...collection } = result;
  const entries = collection.projectionSources as readonly CollectionSource[] | undefined;
  const projectionSources = entries?.map(({ goesOn, ...entry }) => ({
    ...entry,
    content: tellEntry({ ...entry, goesOn }, hasTool),
  }));
  const projected = projectEscapedResult({ ...collection, ...(projectionSources && { projectionSources }) });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}
