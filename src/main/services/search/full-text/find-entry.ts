import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface PlacedBlock {
  readonly container: number | null;
  readonly is_entry: number;
  readonly is_boundary: number;
}

const MOST_LEVELS = 100;

/** Finds the conversation, note or file to which a block belongs. */
export function createEntryFinder(db: QueryConnection): (blockId: number) => number {
  const read = db.raw.prepare<[number], PlacedBlock>(
    "SELECT container, is_entry, is_boundary FROM block WHERE _id = ?",
  );
  return (blockId) => {
    let top = blockId;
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
}
