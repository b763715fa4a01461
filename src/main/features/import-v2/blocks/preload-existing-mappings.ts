import type { BlockPlace } from "./block-places.ts";
import type { BlockWriterConfig } from "./block-writer-config.ts";

const PAGE_ROWS = 5000;

const NEXT_PAGE = `SELECT _id, source_uid, root_id FROM block WHERE datastore = ? AND _id > ?
  ORDER BY _id LIMIT ${PAGE_ROWS}`;

type PageRow = { _id: number; source_uid: string; root_id: number | null };

/** The blocks on which a write may hang others: those that the caller names, or else all of the datastore. */
export function preloadExistingMappings(config: BlockWriterConfig): ReadonlyMap<string, BlockPlace> {
  const places = new Map<string, BlockPlace>();
  if (config.existingMappings) {
    for (const page of config.existingMappings) {
      for (const { sourceUid, rowId, rootId } of page) places.set(sourceUid, { rowId, rootId });
    }
    return places;
  }
  for (let lastId: number | undefined = 0; lastId !== undefined; ) {
    const page = config.dbClient.executeSync(NEXT_PAGE, [config.datastoreId, lastId]).rows as PageRow[];
    for (const { _id, source_uid, root_id } of page) places.set(source_uid, { rowId: _id, rootId: root_id });
    lastId = page.at(-1)?._id;
  }
  return places;
}
