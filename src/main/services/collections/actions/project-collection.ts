import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { withKnownTimes } from "../../vault-query/tool-results/known-times.ts";
import { projectEscapedResult } from "../../vault-query/tool-results/project-escaped-result.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";
import type { CollectionSource } from "../resolution/governed-collection.ts";
import { tellEntry } from "../resolution/tell-entry.ts";

/** The receipt names every source that the caller may read, and nothing that a model has to know. */
export function projectCollection(result: unknown, hasTool: HasTool): ProjectedToolResult | undefined {
  if (!isRecord(result)) return undefined;
  const { receipt, ...collection } = result;
  const entries = collection.projectionSources as readonly CollectionSource[] | undefined;
  const projectionSources = entries?.map(({ goesOn, ...entry }) =>
    withKnownTimes({ ...entry, content: tellEntry({ ...entry, goesOn }, hasTool) }),
  );
  const projected = projectEscapedResult({ ...collection, ...(projectionSources && { projectionSources }) });
  return projected && { ...projected, _meta: { ...projected._meta, canonicalResult: result } };
}

/** Each of the entries that are told has this once, which no text of them can have in JSON. */
const ENTRY = /"blockId":"(\d+)","sourceType"/g;

/** Where a collection goes on of whose entries a model had room only for these. The last of them may be cut. */
export function findRestOfCollection(beginning: string, { guid, offset = 0 }: PlainRecord): string {
  const [first, ...others] = beginning.matchAll(ENTRY);
  if (others.length > 0 || !first) return `guid ${guid}, offset ${Number(offset) + others.length}`;
  return `guid ${guid}, offset ${Number(offset) + 1}, and for the entry before that vault.getDocument, rootId ${first[1]}`;
}
