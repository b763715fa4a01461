/** A block as the vault stores it. Texts that it lacks are empty. */
export interface BlockTreeRow {
  readonly _id: number;
  readonly source_uid: string | null;
  readonly content: string;
  readonly sequence: number | null;
  readonly container: number | null;
  readonly is_boundary: number | null;
  readonly structure_type: string | null;
  readonly metadata: string;
  readonly ctime: number | null;
  readonly mtime: number | null;
  readonly annotations_blocks: string;
  readonly annotations_marks: string;
}

export type BlockAnnotation = Readonly<Record<string, unknown>>;

/** The lists and texts of a whole subtree are put together when they are asked for, each time anew. */
export interface BlockTreeNode {
  readonly block: BlockTreeRow;
  readonly metadata: Readonly<Record<string, unknown>>;
  readonly children: readonly BlockTreeNode[];
  /** The block's content and that of everything below it, line by line. */
  readonly allContent: string;
  readonly annotationBlocks: readonly BlockAnnotation[];
  readonly annotationMarks: readonly BlockAnnotation[];
  readonly allAnnotationBlocks: readonly BlockAnnotation[];
  readonly allAnnotationMarks: readonly BlockAnnotation[];
}

export interface BlockTree {
  readonly roots: readonly BlockTreeNode[];
  /** Those of detached subtrees too. */
  readonly all: readonly BlockTreeNode[];
  readonly byId: ReadonlyMap<number, BlockTreeNode>;
  readonly bySourceUid: ReadonlyMap<string, BlockTreeNode>;
}
