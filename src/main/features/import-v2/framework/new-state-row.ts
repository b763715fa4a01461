import type { TempDbBlock } from "./temp-db-block.ts";

/** A block as the temporary database stores it. */
export interface NewStateRow extends Omit<TempDbBlock, "is_boundary" | "is_entry"> {
  is_boundary: 0 | 1;
  is_entry: 0 | 1;
}
