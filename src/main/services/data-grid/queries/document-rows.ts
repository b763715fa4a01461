/*
 * Turns a list of ids into rows with their depth, sort path and bookmark columns. One query
 * fetches the blocks and what lies above them up to the root, and each place is then derived from
 * that of the container. The path follows sequence and _id, whatever sorts ordered the list.
 */
import type { TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { attachLinkPreviewColumns } from "./document-previews.ts";
import { loadBlocks } from "./load-blocks.ts";

interface PlacedBlock {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
}

type Place = Pick<TreeRow, "depth" | "sort_path">;

const SORT_KEY_DIGITS = 10;

/**
 * UNION drops repeats, so ancestors shared by several blocks are climbed once. The climb stops at
 * the root, even if that block has a container of its own.
 */
const LOAD_LINES = `
  WITH RECURSIVE line AS (
    SELECT _id, container, sequence FROM block WHERE _id IN (SELECT value FROM json_each(:ids))
    UNION
    SELECT block._id, block.container, block.sequence FROM line JOIN block ON block._id = line.container
    WHERE line._id <> :rootId)
  SELECT * FROM line`;

/** The blocks of a document with these ids, in this order. */
export function loadTreeRows(
  db: QueryConnection,
  ids: readonly number[],
  rootId: number,
  maxTextLength?: number,
): TreeRow[] {
  const findPlace = createPlaceFinder(db, ids, rootId);
  const blocks = loadBlocks(db, ids, maxTextLength).map((block) => ({ ...block, ...findPlace(block._id) }));
  return attachLinkPreviewColumns(db, blocks);
}

function createPlaceFinder(
  db: QueryConnection,
  ids: readonly number[],
  rootId: number,
): (id: number) => Place {
  const line = db.all<PlacedBlock>(LOAD_LINES, { ids: JSON.stringify(ids), rootId });
  const blocks = new Map(line.map((block) => [block._id, block]));
  const places = new Map<number, Place>();
  const findPlace = (id: number): Place => {
    // Places are kept, so siblings reuse their parent's.
    const place = places.get(id) ?? derivePlace(id);
    places.set(id, place);
    return place;
  };
  const derivePlace = (id: number): Place => {
    const { container, sequence } = blocks.get(id)!;
    // Padding makes text order agree with number order: unpadded, "10" would sort before "2".
    const key = [sequence, id].map((part) => String(part).padStart(SORT_KEY_DIGITS, "0")).join(":");
    if (id === rootId || container === null) return { depth: 0, sort_path: key };
    const parent = findPlace(container);
    return { depth: parent.depth + 1, sort_path: `${parent.sort_path}/${key}` };
  };
  return findPlace;
}
