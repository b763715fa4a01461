import type { OffsetContent } from "./offset-content.ts";
import type { PropertyChange } from "./property-change.ts";
import type { TempDbBlock } from "./temp-db-block.ts";

export type DiffType = "added" | "modified" | "deleted" | "unchanged";

/** A block with what an import is to do with it in the vault. */
export interface WriteBlockRow extends TempDbBlock {
  readonly diff_type: DiffType;
  readonly changes: readonly PropertyChange[];
  /** 1 for a root. */
  readonly level: number;
  /** The `source_uid`s of the ancestors, from the root down to the parent. */
  readonly id_path: readonly string[];
  readonly offset_content?: OffsetContent;
  /** The row of the block in the vault, when it has one, or had one before it was deleted. */
  readonly block_primary_key?: number;
  readonly block_root_id?: number;
}
