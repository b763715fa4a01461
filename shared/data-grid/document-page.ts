/** A stored block with its place in a document. */
export interface TreeRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  readonly property_text: string;
  readonly sequence: number;
  readonly ctime: number;
  readonly mtime: number;
  readonly datastore: number;
  readonly structure_type: string;
  readonly container: number | null;
  readonly root_id: number | null;
  readonly annotations_text: string;
  readonly annotations_blocks: string;
  readonly annotations_marks: string;
  readonly metadata: string | null;
  readonly is_boundary: number;
  readonly is_entry: number;
  readonly id_path: string;
  /** 0 for the block that was asked for. */
  readonly depth: number;
  /** Orders the blocks as they are read from top to bottom. */
  readonly sort_path: string;
  /** Each date of the block by its name, as the text of a JSON object. */
  readonly date_fields: string;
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
