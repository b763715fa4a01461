import type { FoundEntries } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface PlacedBlock {
  readonly container: number | null;
  readonly is_entry: number;
  readonly is_boundary: number;
}

const MOST_LEVELS = 100;

/** To how many conversations, notes or files these blocks belong, and the names of the datasources that they are from. */
export function countFoundEntries(
  db: QueryConnection,
  blockIds: readonly number[],
): Omit<FoundEntries, "isAll"> {
  const read = db.raw.prepare<[number], PlacedBlock>(
    "SELECT container, is_entry, is_boundary FROM block WHERE _id = ?",
  );
  const findEntry = (id: number): number => {
    let top = id;
    let boundary: number | undefined;
    for (let level = 0; level < MOST_LEVELS; level += 1) {
      const block = read.get(top);
      if (block?.is_entry) return top;
      if (block?.is_boundary) boundary ??= top;
      if (!block?.container) break;
      top = block.container;
    }
    return boundary ?? top;
  };
  const entries = new Set(blockIds.map(findEntry));
  const names = db.raw.prepare<[string], string>(`
    SELECT DISTINCT datasource.name FROM json_each(?) AS entry
      JOIN block ON block._id = entry.value JOIN datastore ON datastore._id = block.datastore
      JOIN datasource ON datasource._id = datastore.datasource`);
  return { count: entries.size, datasourceNames: names.pluck().all(JSON.stringify([...entries])) };
}
