/*
 * Prepares two lookups once, then answers for each block from `block_entry`, climbing through the
 * containers only where that has no entry.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface PlacedBlock {
  readonly container: number | null;
  readonly is_boundary: number;
}

const MOST_LEVELS = 100;

/** Finds the conversation, note or file to which a block belongs, or else the folder. */
export function createEntryFinder(db: QueryConnection): (blockId: number) => number {
  const readEntry = db.raw.prepare<[number], number>("SELECT entry FROM block_entry WHERE block = ?").pluck();
  const read = db.raw.prepare<[number], PlacedBlock>(
    "SELECT container, is_boundary FROM block WHERE _id = ?",
  );
  const findFolder = (blockId: number) => {
    let top = blockId;
    // The limit ends the climb even if containers form a loop.
    for (let level = 0; level < MOST_LEVELS; level += 1) {
      const block = read.get(top);
      // A boundary is itself the answer, and an unknown block id comes back unchanged.
      if (!block?.container || block.is_boundary) break;
      top = block.container;
    }
    return top;
  };
  return (blockId) => readEntry.get(blockId) ?? findFolder(blockId);
}
