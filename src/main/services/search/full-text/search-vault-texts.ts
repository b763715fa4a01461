/*
 * Answers one full-text request over a vault: it settles which datastores and single passages the
 * reader may search, finds the ranked hits, and describes each with an excerpt, its place and its
 * origin. The scope has to be settled first, because the main search and the later check for
 * undated entries share it through one closure. Throughout, an undefined list of wanted datastores
 * means no restriction, while an empty one means that no datastore is wanted. The ids of the hits
 * then drive the reading of places, blocks and continuations, which are joined again by block id.
 */
import { parseRecord } from "../../../../../shared/values.ts";
import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { buildTimeCondition, type TimeBound } from "../../data-grid/queries/time-condition.ts";
import { allOf, isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { orFound, readFinds } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { type BlockWithDatastore, fetchBlocksById } from "../../vault-query/fetch-blocks-by-id.ts";
import { findLeftOut } from "../../vault-query/filtering/undated-left-out.ts";
import { findContinued } from "../../vault-query/reading/continue-texts.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { titleOf } from "../../vault-query/shorten-content.ts";
import { toIsoText } from "../../vault-query/to-research-hit.ts";
import { findHits } from "./find-hits.ts";
import { findMatchedPlaces } from "./find-matched-places.ts";
import { findTexts } from "./find-texts.ts";
import type { PageRange } from "./search-matches.ts";
import { type Excerpt, foundTextOf, takeExcerpt } from "./take-excerpt.ts";

export interface VaultTextRequest {
  readonly query: string;
  readonly limit: number;
  readonly offset: number;
  /** The only datastores to search. */
  readonly datastoreIds?: readonly number[] | undefined;
  /** Where no datastores are named: those of this project. */
  readonly projectId?: number | undefined;
  /** Within which times to search. */
  readonly times?: readonly TimeBound[] | undefined;
  readonly reader: ReadingScope;
  /** About how many words to show of each. */
  readonly snippetTokens?: number | undefined;
}

/** What is told of a found block. Its texts stay in the vault's thread: each can have many megabytes. */
export interface FoundVaultText extends Excerpt {
  readonly blockId: number;
  readonly sourceUid: string;
  /** May be empty. */
  readonly title: string;
  /** The larger, the better the match. */
  readonly score: number;
  readonly datastoreId: number;
  readonly datastoreName: string;
  readonly datasourceId: number;
  readonly datasourceName: string;
  readonly rootId: number | null;
  readonly place: PlacedHit;
  /**
   * Left out where the stored metadata yields no record.
   */
  readonly metadata?: Readonly<Record<string, unknown>>;
  readonly ctime: string;
  readonly mtime: string;
}

export interface VaultTextAnswer {
  readonly found: readonly FoundVaultText[];
  readonly hasMore: boolean;
  /**
   * Named datastores are listed here even if they are hidden from the reader, though their blocks
   * are searched only where the reader's finds include them.
   */
  readonly scannedDatastoreIds: readonly number[];
  readonly normalizations: readonly string[];
  /** Whether entries are missing whose date nobody knows. */
  readonly isUndatedLeftOut: boolean;
}

/**
 * Enough to learn whether anything matches, since only the total count is read from it.
 */
const FIRST_ONE: PageRange = { limit: 1, offset: 0 };

/** The texts of a vault that its reader may see and that match, the best first. */
export function searchVaultTexts(db: QueryConnection, request: VaultTextRequest): VaultTextAnswer {
  const hidden = findHiddenDatastores(db.raw, request.reader);
  const wanted = findWantedDatastores(db, request);
  const scannedDatastoreIds = findScannedDatastores(db, wanted, request.reader.isForAi ? hidden : new Set());
  // Finds are single blocks that widen the scope beyond whole datastores. Without a restriction
  // there is nothing to widen, so they aren't read.
  const finds = wanted && readFinds(db.raw, request.reader, request.datastoreIds);
  const hasPassages = finds !== undefined && finds.blocks.length > 0;
  // An empty list is truthy, so a project without datastores ends here rather than searching the
  // whole vault. Passages that were found for the reader keep the search going even then.
  if (wanted && scannedDatastoreIds.length === 0 && !hasPassages) {
    return { found: [], hasMore: false, scannedDatastoreIds, normalizations: [], isUndatedLeftOut: false };
  }
  // Stays undefined without a restriction. The scope then names no datastores, and the hidden ones
  // are kept out through inDeletion instead.
  const visible = wanted && scannedDatastoreIds.filter((id) => !hidden.has(id));
  const isWithin = visible && isAmong("block.datastore", visible);
  const isThere = finds ? orFound(isWithin, finds) : isWithin;
  const { query, limit, offset, times = [] } = request;
  // The time condition and the page are parameters because the same words and scope are searched
  // twice: for the hits, and for the entries that the time bounds leave out.
  const find = (isInTime: MaybeCondition, page: PageRange, entries?: readonly number[]) => {
    const search = { query, scope: isThere, isInTime, entries, isByDatastore: !hasPassages };
    return findTexts(db, { ...search, inDeletion: visible ? [] : [...hidden] }, [], page);
  };
  const isInTime = allOf(times.map(buildTimeCondition));
  // findHits gets a function rather than a result, so it chooses which pages to ask for, while the
  // scope and times stay fixed.
  const hits = findHits(db, (page) => find(isInTime, page), { limit, offset });
  const { ranks, terms, hasMore, normalizations } = hits;
  const leftOut = findLeftOut(db, times);
  const ids = [...ranks.keys()];
  const places = placeTexts(db, ids, request.reader, terms);
  const blocks = fetchBlocksById(db.raw, ids);
  const continued = findContinued(db, ids, request.reader);
  // The found texts keep the order in which fetchBlocksById returns the blocks, as nothing sorts
  // them afterwards. The second search runs only if the time bounds can leave out undated entries.
  return {
    found: blocks.map((stored) => ({
      ...describe(stored, {
        rank: ranks.get(stored.block._id)!,
        terms,
        snippetTokens: request.snippetTokens,
        goesOn: continued.has(stored.block._id),
      }),
      place: places.get(stored.block._id)!,
    })),
    hasMore,
    scannedDatastoreIds,
    normalizations,
    isUndatedLeftOut:
      leftOut !== undefined && find(leftOut.isLeftOut, FIRST_ONE, leftOut.entries).totalCount > 0,
  };
}

interface Find {
  readonly rank: number;
  readonly terms: readonly string[];
  readonly snippetTokens: number | undefined;
  /** In the blocks below. */
  readonly goesOn: boolean;
}

/**
 * The sign for a continued text is added before the excerpt is cut, so it shows only where the
 * excerpt reaches the end. Title and matched places are taken from the unchanged block, which
 * keeps the sign out of them.
 */
function describe(
  { block, datastore, datasource }: BlockWithDatastore,
  { rank, terms, snippetTokens, goesOn }: Find,
): Omit<FoundVaultText, "place"> {
  const metadata = parseRecord(block.metadata);
  const text = goesOn ? { ...block, content: `${block.content} …` } : block;
  // The score drops the sign of the rank: -7.5 becomes 7.5.
  return {
    blockId: block._id,
    sourceUid: block.source_uid,
    title: titleOf(foundTextOf(block, terms)),
    ...takeExcerpt(text, findMatchedPlaces(block, terms), terms, snippetTokens),
    score: Math.abs(rank),
    datastoreId: datastore._id,
    datastoreName: datastore.name,
    datasourceId: datasource._id,
    datasourceName: datasource.name,
    rootId: block.root_id,
    ...(metadata && { metadata }),
    ctime: toIsoText(block.ctime),
    mtime: toIsoText(block.mtime),
  };
}

/**
 * Named datastores win over the project, and the project over the reader's own list. An empty list
 * of names counts as none: with [] and project 4, the datastores of project 4 are wanted.
 */
function findWantedDatastores(
  db: QueryConnection,
  { datastoreIds = [], projectId, reader }: VaultTextRequest,
): readonly number[] | undefined {
  if (datastoreIds.length > 0) return datastoreIds;
  if (projectId === undefined) return reader.datastoreIds;
  return db
    .all<{ id: number }>(
      "SELECT DISTINCT datastore_id AS id FROM v_project_scope_datastores WHERE project_id = ?",
      projectId,
    )
    .map(({ id }) => id);
}

/** Never those in which an editor keeps the documents of a project. What is hidden looks like what doesn't exist. */
function findScannedDatastores(
  db: QueryConnection,
  wanted: readonly number[] | undefined,
  hiddenFromAi: ReadonlySet<number>,
): number[] {
  // Applies to named datastores too: of [3, 3, 5] with 5 internal, only 3 remains.
  const internal = findProjectInternalDatastores(db);
  const ids = wanted
    ? [...new Set(wanted)]
    : db
        .all<{ _id: number }>("SELECT _id FROM datastore ORDER BY _id")
        .map(({ _id }) => _id)
        .filter((id) => !hiddenFromAi.has(id));
  return ids.filter((id) => !internal.has(id));
}

export function findProjectInternalDatastores(db: QueryConnection): Set<number> {
  const rows = db.all<{ _id: number }>("SELECT _id FROM datastore WHERE source_domain = 'project'");
  return new Set(rows.map(({ _id }) => _id));
}
