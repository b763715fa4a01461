import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DATASTORES_OPEN_TO_AI } from "../../../database/vault/schema/open-to-ai.ts";

export interface ResolvedProjectScope {
  readonly datastoreIds: readonly number[];
  /** What its saved searches have found. */
  readonly blockSourceUids: readonly string[];
  /** 0 where there is no such project. */
  readonly embeddedDatastoreId: number;
}

/** A rule that includes something. */
export interface IncludingRule {
  readonly id: number;
  readonly ruleType: "datasource" | "datastore" | "saved_search";
  /** What it takes in of sources, also those that are closed to the AI. */
  readonly datastoreIds: readonly number[];
}

/** A condition for queries that have `block`. It follows whatever changes in the project's scope. */
export interface ScopeWhereClause {
  readonly clause: string;
  readonly params: readonly number[];
}

export const DATASTORES_OF_PROJECT =
  "SELECT datastore_id FROM v_project_scope_datastores WHERE project_id = ?";

/** For further conditions, each row is `found`. What the user has closed to the AI since the search is left out. */
export const SEARCH_BLOCKS_OF_PROJECT = `
  project_scope_search_blocks AS found WHERE found.project_id = ? AND found.datastore_id IN (${DATASTORES_OPEN_TO_AI})`;

const BLOCKS_OF_PROJECT = `(block.datastore IN (${DATASTORES_OF_PROJECT}) OR (block.source_uid, block.datastore) IN (
  SELECT found.block_source_uid, found.datastore_id FROM ${SEARCH_BLOCKS_OF_PROJECT}))`;

const names = (rule: string): string =>
  `CAST(${rule}.target_id AS INTEGER) =
    CASE ${rule}.rule_type WHEN 'datasource' THEN datastore.datasource WHEN 'datastore' THEN datastore._id END`;

/** For queries of `datastore`: whether the project leaves it out, which wins over all that includes it. */
export const isLeftOutOf = (projectId: string): string => `EXISTS (
  SELECT 1 FROM project_scope_rule AS excluded
  WHERE excluded.project_id = ${projectId} AND excluded.action = 'exclude' AND ${names("excluded")})`;

const INCLUDING_RULES = `
  SELECT _id AS id, rule_type AS ruleType, (
    SELECT json_group_array(datastore._id) FROM datastore
    WHERE ${names("included")} AND NOT ${isLeftOutOf("included.project_id")}
  ) AS ids
  FROM project_scope_rule AS included WHERE project_id = ? AND action = 'include' ORDER BY _id`;

export function getResolvedScope(vault: QueryConnection, projectId: number): ResolvedProjectScope {
  const sql = "SELECT datastore_id AS id FROM project WHERE _id = ?";
  const embedded = vault.get<{ id: number }>(sql, projectId);
  if (!embedded) return { datastoreIds: [], blockSourceUids: [], embeddedDatastoreId: 0 };
  return {
    datastoreIds: getResolvedDatastoreIds(vault, projectId),
    blockSourceUids: getSearchBlockSourceUids(vault, projectId),
    embeddedDatastoreId: embedded.id,
  };
}

/** In ascending order. */
export function getResolvedDatastoreIds(vault: QueryConnection, projectId: number): number[] {
  return vault
    .all<{ id: number }>(`SELECT datastore_id AS id FROM (${DATASTORES_OF_PROJECT}) ORDER BY id`, projectId)
    .map(({ id }) => id);
}

export function getIncludingRules(vault: QueryConnection, projectId: number): IncludingRule[] {
  return vault
    .all<Omit<IncludingRule, "datastoreIds"> & { readonly ids: string }>(INCLUDING_RULES, projectId)
    .map(({ ids, ...rule }) => ({ ...rule, datastoreIds: JSON.parse(ids) }));
}

export function getSearchBlockSourceUids(vault: QueryConnection, projectId: number): string[] {
  return vault
    .all<{ uid: string }>(`SELECT block_source_uid AS uid FROM ${SEARCH_BLOCKS_OF_PROJECT}`, projectId)
    .map(({ uid }) => uid);
}

export function buildScopeWhereClause(vault: QueryConnection, projectId: number): ScopeWhereClause {
  const sql = "SELECT 1 FROM project_scope_search_blocks WHERE project_id = ? LIMIT 1";
  return vault.get(sql, projectId)
    ? { clause: BLOCKS_OF_PROJECT, params: [projectId, projectId] }
    : { clause: `block.datastore IN (${DATASTORES_OF_PROJECT})`, params: [projectId] };
}

/** Whether a run may read less than its project. A run that may read no datastore has an empty list. */
export function isNarrowedByRun(
  resolvedDatastoreIds: readonly number[],
  runtimeDatastoreIds: readonly (number | string)[] | undefined,
): boolean {
  if (!runtimeDatastoreIds) return false;
  const readable = new Set(runtimeDatastoreIds.map(Number));
  return resolvedDatastoreIds.some((id) => !readable.has(id));
}
