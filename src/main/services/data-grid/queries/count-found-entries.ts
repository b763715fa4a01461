import type { FoundEntries } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createEntryFinder } from "../../search/full-text/find-entry.ts";

/** To how many conversations, notes or files these blocks belong, and the names of the datasources that they are from. */
export function countFoundEntries(
  db: QueryConnection,
  blockIds: readonly number[],
): Omit<FoundEntries, "isAll"> {
  const entries = new Set(blockIds.map(createEntryFinder(db)));
  const names = db.raw.prepare<[string], string>(`
    SELECT DISTINCT datasource.name FROM json_each(?) AS entry
      JOIN block ON block._id = entry.value JOIN datastore ON datastore._id = block.datastore
      JOIN datasource ON datasource._id = datastore.datasource`);
  return { count: entries.size, datasourceNames: names.pluck().all(JSON.stringify([...entries])) };
}
