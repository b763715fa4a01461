import { sql } from "kysely";
import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { FOLDER_FACTS, foldersOf, readFolders } from "../../../../../shared/reading/folders-of.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "./read-summary.ts";

interface FolderGroup {
  /** What its entries tell themselves, as the JSON text of a list. */
  readonly facts: string;
  readonly container: number | null;
  /** Those of its entries, as JSON text. */
  readonly ids: string;
}

const MOST_LEVELS = 100;

const METADATA = "iif(json_valid(block.metadata), block.metadata, '{}')";

// To read them all at once takes half as long as one by one.
const FACTS = `json_extract(${METADATA}, ${FOLDER_FACTS.map((path) => `'$.${path}'`).join(", ")})`;

/** Not the folder that somebody has chosen: that is the whole source. */
const IS_FOLDER_INSIDE = `json_extract(${METADATA}, '$.shape[2]') = 'folder' AND json_extract(${METADATA}, '$.isRoot') IS NOT 1`;

const FOLDER_NAMES = `
  WITH RECURSIVE path (folder, container, name, height) AS (
    SELECT _id, container, content, 0 FROM json_each(?) CROSS JOIN block ON _id = value
    WHERE ${IS_FOLDER_INSIDE}
    UNION ALL
    SELECT folder, block.container, content, height + 1 FROM path CROSS JOIN block ON _id = path.container
    WHERE height < ${MOST_LEVELS} AND ${IS_FOLDER_INSIDE}
  )
  SELECT folder, group_concat(name, '/' ORDER BY height DESC) AS name FROM path GROUP BY folder`;

/** The ids of the entries of which one folder has such a name, in one datastore or in all. */
export function listEntriesInFolders(
  db: QueryConnection,
  isWanted: (name: string) => boolean,
  datastore?: unknown,
): number[] {
  const inDatastore = datastore === undefined ? sql`` : sql`AND datastore = ${datastore}`;
  // Otherwise SQLite would carry the whole metadata of each entry into the groups, and take twice as long.
  const query = sql<FolderGroup>`
    WITH entry AS MATERIALIZED (
      SELECT ${sql.raw(FACTS)} AS facts, container, _id FROM block WHERE is_entry = 1 ${inDatastore}
    )
    SELECT facts, container, json_group_array(_id) AS ids FROM entry GROUP BY facts, container`;
  const groups = readSummary(db, query.compile(db.compose));
  const names = nameFolders(
    db,
    groups.map(({ container }) => container),
  );
  return groups.flatMap(({ facts, container, ids }) => {
    const own = readFolders(JSON.parse(facts) as unknown[]);
    return orFolder(own, names, container).some(isWanted) ? (JSON.parse(ids) as number[]) : [];
  });
}

/** Tells of each entry in which folders it lies. */
export function withFolders(db: QueryConnection, blocks: readonly UiBlock[]): UiBlock[] {
  const names = nameFolders(
    db,
    blocks.map(({ isEntry, container }) => (isEntry ? container : null)),
  );
  return blocks.map((block) =>
    block.isEntry
      ? { ...block, folders: orFolder(foldersOf(block.metadata), names, block.container) }
      : block,
  );
}

/** Of these blocks those that are folders, with their paths. */
function nameFolders(db: QueryConnection, blocks: readonly (number | null)[]): ReadonlyMap<number, string> {
  const ids = [...new Set(blocks)].filter((id) => id !== null);
  if (ids.length === 0) return new Map();
  const rows = db.all<{ folder: number; name: string }>(FOLDER_NAMES, JSON.stringify(ids));
  return new Map(rows.map(({ folder, name }) => [folder, name]));
}

function orFolder(
  own: readonly string[],
  names: ReadonlyMap<number, string>,
  container: number | null,
): string[] {
  const name = own.length === 0 && container !== null ? names.get(container) : undefined;
  return name === undefined ? [...own] : [name];
}
