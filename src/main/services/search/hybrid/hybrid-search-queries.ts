import { sql } from "kysely";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { comparedQuery } from "../../../../../shared/search/compared-text.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { normalizeFtsOperatorQuery } from "../../../database/queries/normalize-fts-operator-query.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { TABLE_PART } from "../../../database/vault/schema/vault-indexes.ts";
import { loadBlocks } from "../../data-grid/queries/load-blocks.ts";
import { loadNameLookupContext } from "../../data-grid/queries/name-lookup-context.ts";
import { buildSearchScope, buildTimeRange } from "../../data-grid/queries/search-scope.ts";
import { OWN_TIME } from "../../data-grid/queries/time-condition.ts";
import { toUiBlockBatch } from "../../data-grid/queries/ui-block.ts";
import { allOf, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { findQuoted } from "../../vault-query/reading/find-quoted.ts";
import type { ClusterRow } from "../clusters/cluster-hit.ts";
import {
  type ClusterPassResult,
  runClusterPass,
  type UidsByDatastore,
} from "../clusters/run-cluster-pass.ts";
import { findTexts } from "../full-text/find-texts.ts";
import { HAS_WORDS, isFindable } from "../full-text/is-findable.ts";
import { readSearchTree, wantedTermsOf } from "../full-text/search-tree.ts";
import type { HybridSearchFilters } from "../hybrid-search.ts";
import type { RrfCandidate } from "../ranking/merge-with-rrf.ts";

export interface WordSearch {
  readonly query: string;
  readonly limit: number;
  readonly filters?: HybridSearchFilters | undefined;
  readonly reader: ReadingScope;
}

/** A block that holds the words. */
export interface HybridFtsHit {
  readonly _id: number;
  readonly source_uid: string;
  /** The lower, the better the match. */
  readonly rank: number;
}

export interface WordAnswer {
  readonly hits: readonly HybridFtsHit[];
  readonly normalizations: readonly string[];
}

/** What was found by meaning, the best first. */
export interface MeaningSearch {
  readonly found: readonly NamedBlock[];
  readonly filters?: HybridSearchFilters | undefined;
  readonly reader: ReadingScope;
}

/** How vectors name their blocks. */
export interface NamedBlock {
  readonly sourceUid: string;
  /** Other datastores may have blocks of the same name. */
  readonly datastoreGuid?: string | undefined;
}

/** A block that says something alike. Without `_id`, it is no longer there. */
export interface MeaningHit {
  readonly _id?: number;
  readonly source_uid: string;
}

/** `blockId` is missing where the block is gone. */
export type JoinedCandidate = Pick<RrfCandidate, "rrfScore" | "vectorScore" | "matchSource"> & {
  readonly blockId?: number | undefined;
};

export interface ResultsRequest {
  readonly query: string;
  readonly candidates: readonly JoinedCandidate[];
  /** How many of them are wanted: the first that are still there. */
  readonly limit: number;
  readonly isClustered: boolean;
}

export type FoundBlock = UiBlock & Pick<RrfCandidate, "rrfScore" | "vectorScore" | "matchSource">;

export interface ResultsAnswer {
  /** In the order of the candidates. What is no longer there is left out. */
  readonly data: readonly FoundBlock[];
  readonly clusterPass?: ClusterPassResult;
  readonly clusteringMs: number;
}

/** More than any title has. A text can have many megabytes. */
const TITLE_READ_FROM_CHARACTERS = 1000;
/** Of each result. A list shows some lines of it, and the main thread passes all of them on. */
const MOST_SENT_CHARACTERS = 20_000;

const logger = OTelLoggerFactory.getLogger("kestrune.features.hybrid-search");

/** What the search by word and meaning asks of a vault. Each runs in the vault's thread. */
export const HYBRID_SEARCH_QUERIES = {
  wordHits: findWordHits,
  meaningHits: findMeaningHits,
  joinedResults: loadResults,
  datastoreGuids: findDatastoreGuids,
};

function findWordHits(db: QueryConnection, { query, limit, filters = {}, reader }: WordSearch): WordAnswer {
  const inDeletion = [...findHiddenDatastores(db.raw, reader)];
  const { timeRange, ...places } = filters;
  const search = {
    query,
    scope: toScope(db, places),
    isInTime: timeRange && buildTimeRange({ ...timeRange, field: OWN_TIME }),
    isByDatastore: true,
    inDeletion,
    isForPeople: !reader.isForAi,
  };
  const { ranked, normalizations } = findTexts(db, search, [], { limit, offset: 0 });
  const rows = db.all<Omit<HybridFtsHit, "rank">>(
    "SELECT _id, source_uid FROM json_each(?) AS found CROSS JOIN block ON block._id = found.value",
    JSON.stringify(ranked.map(({ _id }) => _id)),
  );
  const uids = new Map(rows.map((row) => [row._id, row.source_uid]));
  const hits = ranked.flatMap(({ _id, rank }) => {
    const uid = uids.get(_id);
    return uid === undefined ? [] : { _id, rank, source_uid: uid };
  });
  return { hits, normalizations };
}

function loadResults(
  db: QueryConnection,
  { query, candidates, limit, isClustered }: ResultsRequest,
): ResultsAnswer {
  const finds = new Map<number, JoinedCandidate>();
  for (const candidate of candidates) {
    const { blockId } = candidate;
    if (blockId !== undefined && !finds.has(blockId)) finds.set(blockId, candidate);
  }
  const stored = loadBlocks(db, [...finds.keys()].slice(0, limit), MOST_SENT_CHARACTERS);
  const { valid, invalid } = toUiBlockBatch(stored, loadNameLookupContext(db));
  const damaged = new Set(invalid.map(({ index }) => index));
  const terms = wantedTermsOf(readSearchTree(normalizeFtsOperatorQuery(comparedQuery(query)).expression));
  const ids = stored.map(({ _id }) => _id);
  const quoted = findQuoted(db, ids, terms);
  const data = valid.map((block) => {
    const { rrfScore, vectorScore, matchSource } = finds.get(block._id)!;
    const isQuoted = quoted.has(block._id);
    return { ...block, rrfScore, vectorScore, matchSource, ...(isQuoted && { isQuoted }) };
  });
  if (!isClustered || data.length === 0) return { data, clusteringMs: 0 };
  const startedAt = performance.now();
  const clusterPass = runClusterPass({
    rows: stored.filter((_, index) => !damaged.has(index)),
    scores: new Map(stored.map(({ _id }) => [_id, finds.get(_id)!.rrfScore])),
    loadAncestors: (wanted) => loadAncestorRows(db, wanted),
    failureMessage: "Ancestor preload failed — emitting flat results",
    logger,
  });
  return { data, clusterPass, clusteringMs: performance.now() - startedAt };
}

/** For SQL: the block itself, or the table that it is a row or a cell of. */
const WHOLE_TABLE = `iif(instr(block.metadata, '${TABLE_PART}'), (
  SELECT iif(instr(above.metadata, '${TABLE_PART}'), above.container, above._id)
  FROM block AS above WHERE above._id = block.container), block._id)`;

/**
 * The blocks behind what was found by meaning, each once: in place of its rows and cells stands their table. What no search
 * by word would find is missing here too.
 */
function findMeaningHits(db: QueryConnection, { found, filters = {}, reader }: MeaningSearch) {
  const shown = findShownBlocks(db, found, toScope(db, filters), reader);
  const seen = new Set<number>();
  return found.map(({ sourceUid }, index): MeaningHit | null => {
    const block = shown.get(index);
    if (!block) return { source_uid: sourceUid };
    const { _id, source_uid } = block;
    if (_id === null || seen.has(_id)) return null;
    seen.add(_id);
    return { _id, source_uid };
  });
}

interface ShownBlock {
  readonly position: number;
  /** Null where nothing of it is to be shown. */
  readonly _id: number | null;
  readonly source_uid: string;
}

/** By their positions, those that are stored. Where a name stands for several blocks, the oldest visible one counts. */
function findShownBlocks(
  db: QueryConnection,
  found: readonly NamedBlock[],
  scope: MaybeCondition,
  reader: ReadingScope,
): ReadonlyMap<number, ShownBlock> {
  if (found.length === 0) return new Map();
  const inDeletion = [...findHiddenDatastores(db.raw, reader)];
  const query = sql<ShownBlock>`
    WITH named AS MATERIALIZED (
      SELECT key AS position, value ->> 'sourceUid' AS uid, value ->> 'datastoreGuid' AS guid
      FROM json_each(${JSON.stringify(found)})),
    stored AS MATERIALIZED (
      SELECT position, block._id FROM named CROSS JOIN datastore ON datastore.guid = named.guid
        CROSS JOIN block ON block.datastore = datastore._id AND block.source_uid = uid
      UNION ALL SELECT position, block._id FROM named CROSS JOIN block ON block.source_uid = uid
        WHERE named.guid IS NULL),
    shown AS (
      SELECT position, min(iif(${isFindable({ inDeletion }, sql.ref("whole._id"))}, _id, NULL)) AS _id FROM (
        SELECT position, iif(${allOf([scope, HAS_WORDS])}, ${sql.raw(WHOLE_TABLE)}, NULL) AS _id
        FROM stored CROSS JOIN block ON block._id = stored._id) AS whole
      GROUP BY position)
    SELECT position, shown._id, source_uid FROM shown LEFT JOIN block ON block._id = shown._id`;
  const rows = db.all(query.compile(db.compose));
  return new Map(rows.map((row) => [row.position, row]));
}

/** The names under which the vectors of datastores are known. */
function findDatastoreGuids(db: QueryConnection, datastoreIds: readonly number[]): string[] {
  const datastores = db.all<{ guid: string }>(
    "SELECT guid FROM datastore WHERE _id IN (SELECT value FROM json_each(?))",
    JSON.stringify(datastoreIds),
  );
  return datastores.map(({ guid }) => guid);
}

function toScope(db: QueryConnection, { timeRange, ...filters }: HybridSearchFilters): MaybeCondition {
  const isOfThen = timeRange && { timeRange: { ...timeRange, field: OWN_TIME } };
  return buildSearchScope(db, { ...filters, ...isOfThen }) ?? undefined;
}

export function loadAncestorRows(db: QueryConnection, wanted: UidsByDatastore): ClusterRow[] {
  const pairs = [...wanted].flatMap(([datastore, uids]) => [...uids].map((uid) => [datastore, uid]));
  const rows = db.all<ClusterRow>(
    `SELECT block._id, source_uid, datastore, container, root_id, id_path, is_boundary, structure_type, metadata,
       substr(content, 1, ?) AS content
     FROM json_each(?) AS wanted
       CROSS JOIN block ON block.source_uid = wanted.value ->> 1 AND block.datastore = wanted.value ->> 0`,
    TITLE_READ_FROM_CHARACTERS,
    JSON.stringify(pairs),
  );
  return withReadableContent(db.raw, rows, { mostCharacters: TITLE_READ_FROM_CHARACTERS, isLine: true });
}
