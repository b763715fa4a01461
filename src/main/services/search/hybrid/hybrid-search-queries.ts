import { sql } from "kysely";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readableText } from "../../../database/vault/schema/readable-text.ts";
import { TABLE_PART } from "../../../database/vault/schema/vault-indexes.ts";
import { loadBlocks } from "../../data-grid/queries/load-blocks.ts";
import { loadNameLookupContext } from "../../data-grid/queries/name-lookup-context.ts";
import { buildSearchScope } from "../../data-grid/queries/search-scope.ts";
import { toUiBlockBatch } from "../../data-grid/queries/ui-block.ts";
import type { MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { findHiddenDatastores, type ReadingScope } from "../../vault-query/visible-datastores.ts";
import type { ClusterRow } from "../clusters/cluster-hit.ts";
import {
  type ClusterPassResult,
  runClusterPass,
  type UidsByDatastore,
} from "../clusters/run-cluster-pass.ts";
import { findTexts } from "../full-text/find-texts.ts";
import { isFindable } from "../full-text/is-findable.ts";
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

/** What was found by meaning, under the names of its blocks and the best first. */
export interface MeaningSearch {
  readonly sourceUids: readonly string[];
  readonly filters?: HybridSearchFilters | undefined;
  readonly reader: ReadingScope;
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
  const search = {
    ...{ query, scope: toScope(db, filters), isByDatastore: !filters.timeRange, inDeletion },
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

function loadResults(db: QueryConnection, { candidates, limit, isClustered }: ResultsRequest): ResultsAnswer {
  const finds = new Map<number, JoinedCandidate>();
  for (const candidate of candidates) {
    const { blockId } = candidate;
    if (blockId !== undefined && !finds.has(blockId)) finds.set(blockId, candidate);
  }
  const stored = loadBlocks(db, [...finds.keys()].slice(0, limit), MOST_SENT_CHARACTERS);
  const { valid, invalid } = toUiBlockBatch(stored, loadNameLookupContext(db));
  const damaged = new Set(invalid.map(({ index }) => index));
  const data = valid.map((block) => {
    const { rrfScore, vectorScore, matchSource } = finds.get(block._id)!;
    return { ...block, rrfScore, vectorScore, matchSource };
  });
  if (!isClustered || data.length === 0) return { data, clusteringMs: 0 };
  const startedAt = performance.now();
  const clusterPass = runClusterPass({
    rows: stored.filter((_, index) => !damaged.has(index)),
    scores: new Map(stored.map(({ _id, source_uid: uid }) => [uid, finds.get(_id)!.rrfScore])),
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
function findMeaningHits(db: QueryConnection, { sourceUids, filters = {}, reader }: MeaningSearch) {
  const hydrated = hydrateBlocksBySourceUid(db, sourceUids, toScope(db, filters), reader);
  const isStored = db.raw.prepare<[string], number>("SELECT 1 FROM block WHERE source_uid = ?").pluck();
  const seen = new Set<number>();
  return sourceUids.map((uid): MeaningHit | null => {
    const hit = hydrated.get(uid);
    if (!hit) return isStored.get(uid) ? null : { source_uid: uid };
    if (seen.has(hit._id)) return null;
    seen.add(hit._id);
    return hit;
  });
}

/** Of a source that was imported twice, the oldest visible block counts. */
function hydrateBlocksBySourceUid(
  db: QueryConnection,
  sourceUids: readonly string[],
  scope: MaybeCondition,
  reader: ReadingScope,
): ReadonlyMap<string, Required<MeaningHit>> {
  if (sourceUids.length === 0) return new Map();
  const inDeletion = [...findHiddenDatastores(db.raw, reader)];
  const query = sql<Required<MeaningHit> & { uid: string }>`
    SELECT uid, shown._id, shown.source_uid FROM (
      SELECT min(_id) AS _id, uid FROM (
        SELECT ${sql.raw(WHOLE_TABLE)} AS _id, block.source_uid AS uid
        FROM json_each(${JSON.stringify(sourceUids)}) AS wanted
          CROSS JOIN block ON block.source_uid = wanted.value
        WHERE ${scope ?? sql`true`}) AS found
      WHERE ${isFindable({ inDeletion }, sql.ref("found._id"))} GROUP BY uid) AS first
      CROSS JOIN block AS shown ON shown._id = first._id`;
  const rows = db.all(query.compile(db.compose));
  return new Map(rows.map(({ uid, ...hit }) => [uid, hit]));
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
  const madeThen = timeRange && { timeRange: { ...timeRange, field: "ctime" } };
  return buildSearchScope(db, { ...filters, ...madeThen }) ?? undefined;
}

export function loadAncestorRows(db: QueryConnection, wanted: UidsByDatastore): ClusterRow[] {
  const pairs = [...wanted].flatMap(([datastore, uids]) => [...uids].map((uid) => [datastore, uid]));
  return db.all<ClusterRow>(
    `SELECT block._id, source_uid, datastore, container, root_id, id_path, is_boundary, structure_type, metadata,
       substr(${readableText("block")}, 1, ?) AS content
     FROM json_each(?) AS wanted
       CROSS JOIN block ON block.source_uid = wanted.value ->> 1 AND block.datastore = wanted.value ->> 0`,
    TITLE_READ_FROM_CHARACTERS,
    JSON.stringify(pairs),
  );
}
