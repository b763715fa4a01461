import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { DATASTORES_OF_PROJECT, SEARCH_BLOCKS_OF_PROJECT } from "./resolve-scope.ts";

/** More than anybody reads at once, and enough to tell that there are many. */
const MOST_ENTRIES = 12_000;

/** Damaged vaults can have blocks that contain each other. */
const DEEPEST_LEVEL = 100;

const DOCUMENTS = `
  SELECT document._id FROM project CROSS JOIN block AS document ON document.datastore = project.datastore_id
  WHERE project._id = ? AND +document.container IS NULL
    AND EXISTS (SELECT 1 FROM block WHERE container = document._id AND trim(content, char(9, 10, 13, 32)) <> '')
  ORDER BY document.mtime DESC, document._id`;

const SOURCES_OF_PROJECT = `${DATASTORES_OF_PROJECT}
  AND datastore_id NOT IN (SELECT _id FROM datastore WHERE source_domain = 'project')`;

const ENTRIES = `
  SELECT block._id FROM (${SOURCES_OF_PROJECT}) AS source
  CROSS JOIN block INDEXED BY idx_block_is_entry ON block.datastore = source.datastore_id
  WHERE is_entry = 1 ORDER BY mtime DESC, block._id LIMIT ${MOST_ENTRIES}`;

// From each found block up to the top, for whoever looks for what it belongs to.
const FOUND = `
  WITH RECURSIVE place (start, level, _id, container, isEntry, mtime, datastore) AS (
    SELECT block._id, 0, block._id, container, is_entry, mtime, datastore FROM (
      SELECT DISTINCT block_source_uid, datastore_id FROM ${SEARCH_BLOCKS_OF_PROJECT}
    ) AS hit CROSS JOIN block ON source_uid = hit.block_source_uid AND datastore = hit.datastore_id
    UNION ALL
    SELECT start, level + 1, block._id, block.container, is_entry, place.mtime, place.datastore
    FROM place CROSS JOIN block ON block._id = place.container WHERE level < ${DEEPEST_LEVEL}
  )
  SELECT start, _id, isEntry, datastore IN (${SOURCES_OF_PROJECT}) AS isCovered
  FROM place ORDER BY mtime DESC, start, level`;

interface PlaceRow {
  readonly start: number;
  readonly _id: number;
  readonly isEntry: number;
  /** Whether the project covers all of the source. */
  readonly isCovered: number;
}

export async function listCoveredEntries(vault: QueryConnection, projectId: number): Promise<number[]> {
  const [documents, places, entries] = await Promise.all([
    readInThread<{ _id: number }>(vault, DOCUMENTS, projectId),
    readInThread<PlaceRow>(vault, FOUND, projectId, projectId),
    readInThread<{ _id: number }>(vault, ENTRIES, projectId),
  ]);
  const idsOf = (rows: readonly { readonly _id: number }[]) => rows.map(({ _id }) => _id);
  return [...new Set([...idsOf(documents), ...findWholes(places), ...idsOf(entries)])];
}

/** The entry of a found text where the project covers it. Of other sources, it covers no more than was found. */
function findWholes(places: readonly PlaceRow[]): number[] {
  const found = new Set(places.map(({ start }) => start));
  const pathsUp = Map.groupBy(places, ({ start }) => start);
  return [...pathsUp].map(([start, path]) => {
    const whole = path[0]!.isCovered
      ? path.find(({ isEntry }) => isEntry === 1)
      : path.findLast(({ _id }) => found.has(_id));
    return whole?._id ?? start;
  });
}
