import type { BlockRow } from "./block-row.ts";

/** A stored block with its place in a document. */
export interface TreeRow extends BlockRow {
  /** 0 for the block that was asked for. */
  readonly depth: number;
  /** Orders the blocks as they are read from top to bottom. */
  readonly sort_path: string;
  readonly bookmark_url: string | null;
  readonly link_preview_status: string | null;
  readonly link_preview_fetched_at: string | null;
  readonly link_preview_expires_at: string | null;
  readonly link_preview_has_image: 0 | 1;
  readonly link_preview_has_favicon: 0 | 1;
  /** Of the whole tree. Lists that were filtered or sorted don't repeat it in each row. */
  readonly total_count?: number;
}

export interface DocumentPage {
  readonly blocks: readonly TreeRow[];
  readonly totalCount: number;
  readonly hasMore: boolean;
  readonly nextOffset: number | null;
}

export interface BoundedSlicePage extends DocumentPage {
  /** Only on the page that it stands on. */
  readonly targetBlock: TreeRow | null;
}
