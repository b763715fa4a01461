/*
 * Sums up what a project covers, for people and for prompts. The exported functions resolve the
 * project's datastores, read names, rules and the number of search blocks from the connection, and
 * then count the blocks of the datastores in another thread. Totals add those counts to the number
 * of search blocks. As the reads come before the wait, they describe the same moment, while the
 * block counts may be slightly newer.
 */
import type {
  ContentScopePreview,
  ResolvedMemberPreview,
  ScopeManifestItem,
  ScopeManifestPreview,
  ScopeSummary,
} from "../../../../../shared/projects/scope-preview.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { getResolvedDatastoreIds, isNarrowedByRun, SEARCH_BLOCKS_OF_PROJECT } from "./resolve-scope.ts";

// Each reads all that is short from the connection before it waits for the thread that counts blocks.

interface RuleContributionRow {
  readonly ruleId: number;
  readonly ruleType: "datasource" | "datastore" | "saved_search";
  readonly targetId: string;
  /** The datastores that the rule names. */
  readonly datastoreIds: string;
  /**
   * A block that several searches find is stored under the oldest of them and counts there alone.
   * It is 0 for rules about sources and datastores.
   */
  readonly foundCount: number;
}

/**
 * Takes the project id twice: first for the search blocks, whose text brings its own placeholder
 * and ends in a condition that AND can extend, then for the rules. For a saved search the CASE
 * gives NULL, which equals no datastore, so its list is the JSON text of an empty array.
 */
const RULE_CONTRIBUTIONS = `
  SELECT _id AS ruleId, rule_type AS ruleType, target_id AS targetId,
    (SELECT json_group_array(datastore._id) FROM datastore WHERE CAST(target_id AS INTEGER) =
      CASE rule_type WHEN 'datasource' THEN datastore.datasource WHEN 'datastore' THEN datastore._id END
    ) AS datastoreIds,
    (SELECT count(*) FROM ${SEARCH_BLOCKS_OF_PROJECT} AND found.search_rule_id = rule._id) AS foundCount
  FROM project_scope_rule AS rule
  WHERE project_id = ? AND action = 'include' AND rule_type IN ('datasource', 'datastore', 'saved_search')
  ORDER BY _id`;

export async function getScopeSummary(vault: QueryConnection, projectId: number): Promise<ScopeSummary> {
  const datastoreIds = getResolvedDatastoreIds(vault, projectId);
  const searchBlockCount = countSearchBlocks(vault, projectId);
  const rules = vault.all<RuleContributionRow>(RULE_CONTRIBUTIONS, projectId, projectId);
  const counts = await countBlocks(vault, datastoreIds);
  // Contributions can exceed the total, since two rules may name the same datastore. Say datastore
  // 3 has 10 blocks and 4 is excluded: a source rule that names 3 and 4 and a datastore rule for 3
  // contribute 10 each, while the datastores add 10 to the total. Datastore 4 was not counted and
  // adds nothing.
  return {
    datastoreIds,
    searchBlockCount,
    totalBlockCount: sumOf(counts, datastoreIds) + searchBlockCount,
    ruleContributions: rules.map(({ datastoreIds: named, foundCount, ...rule }) => ({
      ...rule,
      blockCount: sumOf(counts, JSON.parse(named)) + foundCount,
    })),
    resolvedAt: Date.now(),
  };
}

/**
 * The manifest preview with smaller sample items: the source is dropped and the name gets a
 * shorter key.
 */
export async function getResolvedMemberPreview(
  vault: QueryConnection,
  projectId: number,
  sampleSize: number,
  runtimeDatastoreIds?: readonly (number | string)[],
): Promise<ResolvedMemberPreview> {
  const preview = await getProjectScopeManifestPreview(vault, projectId, sampleSize, runtimeDatastoreIds);
  return {
    ...preview,
    sample: preview.sample.map(({ datastoreId, datastoreName: name }) => ({ datastoreId, name })),
  };
}

/** For prompts: it never tells of more than the run may read. */
export async function getProjectScopeManifestPreview(
  vault: QueryConnection,
  projectId: number,
  sampleSize: number,
  runtimeDatastoreIds?: readonly (number | string)[],
): Promise<ScopeManifestPreview> {
  const resolvedIds = getResolvedDatastoreIds(vault, projectId);
  const isNarrowed = isNarrowedByRun(resolvedIds, runtimeDatastoreIds);
  const readable = new Set(runtimeDatastoreIds?.map(Number));
  // With resolved ids 1, 2 and 3 and a run that may read "2" and "9", the project is narrowed to
  // 2. Datastore 9 stays out because the project doesn't cover it.
  const datastoreIds = isNarrowed ? resolvedIds.filter((id) => readable.has(id)) : resolvedIds;
  // In a narrowed run, a found block counts only if its datastore is among those left above.
  const searchBlockCount = isNarrowed
    ? countSearchBlocksWithin(vault, projectId, datastoreIds)
    : countSearchBlocks(vault, projectId);
  const sample = describeDatastores(vault, datastoreIds, sampleSize);
  const counts = await countBlocks(vault, datastoreIds);
  return {
    resolvedCount: datastoreIds.length,
    totalBlockCount: sumOf(counts, datastoreIds) + searchBlockCount,
    searchBlockCount,
    sample,
    truncated: datastoreIds.length > sample.length,
  };
}

/**
 * Separates the project's own documents from the content it searches: datastores of the project
 * domain count neither as searchable nor towards the totals.
 */
export async function getProjectContentScopePreview(
  vault: QueryConnection,
  projectId: number,
  sampleSize: number,
): Promise<ContentScopePreview> {
  // The left join keeps the project's row even if its datastore is gone, in which case just the
  // name is missing. No row at all means no such project, which the result shows as id 0.
  const embedded = vault.get<{ id: number; name: string | null }>(
    `SELECT project.datastore_id AS id, datastore.name
     FROM project LEFT JOIN datastore ON datastore._id = project.datastore_id WHERE project._id = ?`,
    projectId,
  );
  const resolvedIds = getResolvedDatastoreIds(vault, projectId);
  const internalIds = getProjectInternalDatastoreIds(vault, resolvedIds);
  const datastoreIds = resolvedIds.filter((id) => !internalIds.has(id));
  const searchBlockCount = countContentSearchBlocks(vault, projectId);
  const sample = describeDatastores(vault, datastoreIds, sampleSize);
  const counts = await countBlocks(vault, datastoreIds);
  // A missing or empty name leaves its property out altogether.
  return {
    embeddedDatastoreId: embedded?.id ?? 0,
    ...(embedded?.name && { embeddedDatastoreName: embedded.name }),
    embeddedDatastoreRole: "project-internal",
    searchableDatastoreCount: datastoreIds.length,
    searchableDatastoreSample: sample,
    totalBlockCount: sumOf(counts, datastoreIds) + searchBlockCount,
    searchBlockCount,
    truncated: datastoreIds.length > sample.length,
    ...guideSearch(datastoreIds.length, searchBlockCount),
  };
}

function guideSearch(
  datastoreCount: number,
  searchBlockCount: number,
): Pick<ContentScopePreview, "searchGuidance" | "emptyReason"> {
  // Datastores decide first, even if searches have found blocks too. A reason for emptiness is
  // given just where there are neither.
  if (datastoreCount > 0) return { searchGuidance: "project-eq" };
  if (searchBlockCount > 0) return { searchGuidance: "saved-search-block-scope" };
  return { searchGuidance: "none", emptyReason: "project-document-only" };
}

function getProjectInternalDatastoreIds(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): Set<number> {
  // The ids travel as one JSON parameter, so the statement stays the same for a list of any
  // length, including an empty one.
  const internal = vault.all<{ _id: number }>(
    `SELECT _id FROM datastore
     WHERE source_domain = 'project' AND _id IN (SELECT value FROM json_each(?))`,
    JSON.stringify(datastoreIds),
  );
  return new Set(internal.map(({ _id }) => _id));
}

function countSearchBlocks(vault: QueryConnection, projectId: number): number {
  return count(vault, SEARCH_BLOCKS_OF_PROJECT, projectId);
}

/**
 * An empty list of datastores gives 0, as nothing is within it.
 */
function countSearchBlocksWithin(
  vault: QueryConnection,
  projectId: number,
  datastoreIds: readonly number[],
): number {
  const isWithin = "found.datastore_id IN (SELECT value FROM json_each(?))";
  return count(vault, `${SEARCH_BLOCKS_OF_PROJECT} AND ${isWithin}`, projectId, JSON.stringify(datastoreIds));
}

/** Those outside the documents of projects. */
function countContentSearchBlocks(vault: QueryConnection, projectId: number): number {
  const isContent = "found.datastore_id NOT IN (SELECT _id FROM datastore WHERE source_domain = 'project')";
  return count(vault, `${SEARCH_BLOCKS_OF_PROJECT} AND ${isContent}`, projectId);
}

/**
 * The source becomes part of the SQL text, so it has to be built from constants, with values
 * passed through placeholders in their order. An aggregate without grouping returns one row even
 * if nothing matches, hence the assertion.
 */
function count(vault: QueryConnection, source: string, ...values: readonly unknown[]): number {
  return vault.get<{ count: number }>(`SELECT count(*) AS count FROM ${source}`, ...values)!.count;
}

/**
 * Gives an entry for each id passed in, with 0 for a datastore that has no blocks.
 */
async function countBlocks(
  vault: QueryConnection,
  datastoreIds: readonly number[],
): Promise<ReadonlyMap<number, number>> {
  const rows = await readInThread<{ id: number; blocks: number }>(
    vault,
    `SELECT value AS id, (SELECT count(*) FROM block WHERE datastore = value) AS blocks FROM json_each(?)`,
    JSON.stringify(datastoreIds),
  );
  return new Map(rows.map(({ id, blocks }) => [id, blocks]));
}

/**
 * An id without a count adds nothing, and one that is listed twice is added twice.
 */
function sumOf(counts: ReadonlyMap<number, number>, datastoreIds: readonly number[]): number {
  return datastoreIds.reduce((sum, id) => sum + (counts.get(id) ?? 0), 0);
}

function describeDatastores(
  vault: QueryConnection,
  datastoreIds: readonly number[],
  sampleSize: number,
): ScopeManifestItem[] {
  // The first ids are taken, which are the lowest since callers pass them in ascending order.
  // Math.max matters for a negative size: slicing 1, 2, 3 up to -1 would give 1 and 2 instead of
  // none. A datastore without a name, or one that is gone, appears as "datastore:5".
  return vault.all<ScopeManifestItem>(
    `SELECT sample.value AS datastoreId, coalesce(datastore.name, 'datastore:' || sample.value) AS datastoreName,
       datastore.datasource AS datasourceId, datasource.name AS datasourceName
     FROM json_each(?) AS sample
     LEFT JOIN datastore ON datastore._id = sample.value
     LEFT JOIN datasource ON datasource._id = datastore.datasource
     ORDER BY datastoreId`,
    JSON.stringify(datastoreIds.slice(0, Math.max(0, sampleSize))),
  );
}
