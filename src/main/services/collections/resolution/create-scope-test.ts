import { normalizeScopeIdList, type ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import type { SourceOwner } from "./governed-collection.ts";

/** Tells of blocks whether the scope covers them. Their tags aren't known, so that a scope of tags covers none. */
export function createScopeTest({
  datastoreIds,
  datasourceIds,
  tagIds,
}: ScopeParams = {}): (owner: SourceOwner) => boolean {
  const isInDatastores = createIdTest(datastoreIds);
  const isInDatasources = createIdTest(datasourceIds);
  const hasTag = createIdTest(tagIds);
  return ({ datastoreId, datasourceId }) =>
    isInDatastores(datastoreId) && isInDatasources(datasourceId) && hasTag(null);
}

function createIdTest(ids: ScopeParams["datastoreIds"]): (id: string | null) => boolean {
  const allowed = new Set(normalizeScopeIdList(ids));
  return (id) => allowed.size === 0 || (id !== null && allowed.has(id));
}
