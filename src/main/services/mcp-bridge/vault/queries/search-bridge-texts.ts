/*
 * Searches the texts of a vault, or of one project in it, and gives each hit its place, an excerpt
 * and a score. The project becomes an SQL condition first; the search then yields ranks by block
 * id, and these ids lead to the places and the blocks. The reader's scope goes into the search,
 * the placing and the continuation of texts alike, so all three must get the same one.
 */
import { sql } from "kysely";
import type { PlacedHit } from "../../../../../../shared/vault-query/vault-query-envelope.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { SqlCondition } from "../../../data-grid/queries/ui-filters.ts";
import type { ReadingScope } from "../../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../../reading-scope/visible-datastores.ts";
import { findHits } from "../../../search/full-text/find-hits.ts";
import { findMatchedPlaces } from "../../../search/full-text/find-matched-places.ts";
import { findTexts } from "../../../search/full-text/find-texts.ts";
import { type Excerpt, takeExcerpt } from "../../../search/full-text/take-excerpt.ts";
import { fetchBlocksById } from "../../../vault-query/fetch-blocks-by-id.ts";
import { markContinued } from "../../../vault-query/reading/continue-texts.ts";
import { placeTexts } from "../../../vault-query/reading/place-texts.ts";

export interface BridgeTextRequest {
  readonly query: string;
  readonly limit: number;
  readonly offset: number;
  /** The row's id or the guid of the project to which the search keeps. */
  readonly projectId?: string | number | undefined;
  readonly reader: ReadingScope;
}

export interface FoundBridgeText extends Excerpt, PlacedHit {
  readonly blockId: number;
  /** The larger, the better the match. */
  readonly score: number;
}

export interface BridgeTextAnswer {
  readonly found: readonly FoundBridgeText[];
  readonly hasMore: boolean;
  readonly normalizations: readonly string[];
}

const NOTHING: BridgeTextAnswer = { found: [], hasMore: false, normalizations: [] };

export function searchBridgeTexts(
  db: QueryConnection,
  { query, limit, offset, projectId, reader }: BridgeTextRequest,
): BridgeTextAnswer {
  const scope = projectId === undefined ? undefined : findProjectScope(db, projectId);
  // An undefined scope means the whole vault to the search. Without this return, an unknown or
  // empty project would widen the search to everything.
  if (projectId !== undefined && !scope) return NOTHING;
  // Datastores that this reader may not see are handed to the search as inDeletion, together with
  // the query.
  const inDeletion = [...findHiddenDatastores(db.raw, reader)];
  const search = { query, scope, isByDatastore: !scope, inDeletion };
  const hits = findHits(db, (page) => findTexts(db, search, [], page), { limit, offset });
  const { ranks, terms, hasMore, normalizations } = hits;
  const ids = [...ranks.keys()];
  const places = placeTexts(db, ids, reader, terms);
  const blocks = markContinued(db, fetchBlocksById(db.raw, ids), reader);
  // The result follows the order of the fetched blocks. Each of them needs an entry in places and
  // in ranks, as both are read without a check. The sign of a rank is dropped: -7.5 becomes a
  // score of 7.5.
  return {
    found: blocks.map(({ block }) => ({
      blockId: block._id,
      ...places.get(block._id)!,
      ...takeExcerpt(block, findMatchedPlaces(block, terms), terms),
      score: Math.abs(ranks.get(block._id)!),
    })),
    hasMore,
    normalizations,
  };
}

/** Nothing where the vault doesn't know the project, or the project covers nothing. */
function findProjectScope(db: QueryConnection, projectId: string | number): SqlCondition | undefined {
  // The id is compared as text, so 12 and "12" both find the row with _id 12, and a guid works as
  // well. Each EXISTS gives 1 or 0, which the check below reads as true or false.
  const project = db.get<{ id: number; datastores: number; blocks: number }>(
    `SELECT _id AS id,
       EXISTS (SELECT 1 FROM v_project_scope_datastores WHERE project_id = project._id) AS datastores,
       EXISTS (SELECT 1 FROM project_scope_search_blocks WHERE project_id = project._id) AS blocks
     FROM project WHERE @id IN (guid, CAST(_id AS TEXT))`,
    { id: String(projectId) },
  );
  if (!project || (!project.datastores && !project.blocks)) return undefined;
  const inDatastores = sql`block.datastore IN (
    SELECT datastore_id FROM v_project_scope_datastores WHERE project_id = ${project.id})`;
  if (!project.blocks) return inDatastores as SqlCondition;
  // The uid is compared together with its datastore, so a block with the same uid elsewhere
  // doesn't match. If the project covers no whole datastore, the first half matches nothing and
  // the pairs decide.
  return sql`(${inDatastores} OR (block.source_uid, block.datastore) IN (
    SELECT block_source_uid, datastore_id FROM project_scope_search_blocks WHERE project_id = ${project.id}))`;
}
