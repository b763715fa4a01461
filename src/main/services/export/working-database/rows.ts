import type { LossinessLevel, ReversibilityLevel } from "./loss-levels.ts";

/** A block of the vault as the export copied it. */
export interface SourceBlockRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  /** Its parent within the export; null for a root. */
  readonly container: number | null;
  readonly sequence: number;
  readonly root_id: number | null;
  readonly tree_depth: number | null;
  /** Of a root: what it came out of. */
  readonly folder: number | null;
  readonly annotations_text: string | null;
  readonly annotations_blocks: string | null;
  readonly annotations_marks: string | null;
  readonly metadata: string | null;
  readonly ctime: number | null;
  readonly mtime: number | null;
}

/** All blocks from one id to another, both included. */
export interface BlockRange {
  readonly first: number;
  readonly last: number;
}

export interface CountedBlocks extends BlockRange {
  readonly count: number;
  /** None of them has anything but text. */
  readonly isPlain: boolean;
}

export type NewSourceBlock = Omit<SourceBlockRow, "root_id" | "tree_depth" | "folder">;

/** What became of a block in the target format. */
export interface TransformationRow {
  readonly block_id: number;
  readonly rule_id: string;
  readonly rule_type: string;
  readonly original_content: string;
  readonly transformed_content: string;
  readonly lossiness_level: LossinessLevel;
  /** From 0 to 1. */
  readonly lossiness_score: number;
  readonly reversible: boolean;
  readonly reversibility_level: ReversibilityLevel;
  readonly recovery_hint?: string | null;
  readonly created_at: number;
}

export type ReferenceStatus = "PENDING" | "RESOLVED" | "UNRESOLVABLE";

export interface BlockReferenceRow {
  readonly id: number;
  readonly reference_id: string;
  readonly source_block_id: number;
  /** Set when the target is part of the export. */
  readonly target_block_id: number | null;
  readonly target_block_uid: string | null;
  readonly reference_type: string;
  readonly reference_content: string;
  /** What replaces the reference in the output. */
  readonly transformed_content: string | null;
  readonly status: ReferenceStatus;
  readonly resolved_at: number | null;
}

export type NewBlockReference = Pick<
  BlockReferenceRow,
  "reference_id" | "source_block_id" | "target_block_uid" | "reference_type" | "reference_content" | "status"
>;

export interface ReferenceStats {
  readonly pending: number;
  readonly resolved: number;
  readonly unresolvable: number;
  readonly deferred: number;
}

/** Something that the output doesn't have any more. */
export interface LossRecord {
  readonly loss_id: string;
  readonly block_id: number | null;
  readonly reference_id: string | null;
  readonly transformation_id: number | null;
  readonly loss_type: string;
  readonly loss_category: string;
  readonly loss_description: string;
  readonly is_recoverable: boolean;
  readonly recovery_method: string | null;
  readonly created_at: number;
}

export interface ExportQueueRow {
  readonly id: number;
  readonly root_block_id: number;
  readonly filename: string;
  readonly block_count: number;
  readonly status: "PENDING" | "WRITING" | "COMPLETED" | "FAILED";
  readonly started_at: number | null;
  readonly completed_at: number | null;
  readonly file_size: number | null;
  readonly error_message: string | null;
}

/** What documents are named after. */
export type RootRow = Pick<SourceBlockRow, "_id" | "source_uid" | "content" | "metadata" | "folder"> &
  Annotations;

type Annotations = Pick<SourceBlockRow, "annotations_text" | "annotations_blocks" | "annotations_marks">;

/** A container that isn't written itself: what lies in it has documents of its own. */
export interface FolderRow {
  readonly _id: number;
  readonly container: number | null;
  /** Null for one whose name no path needs. */
  readonly name: string | null;
}

/** Where the text of a root will lie in the exported folder. */
export interface PlannedPath {
  readonly root_id: number;
  readonly path: string;
  /** By which a graph finds its page. */
  readonly title?: string | undefined;
}

export interface TreeRow extends SourceBlockRow {
  /** Below the requested root, which has 0. */
  readonly depth: number;
  /** The `sequence` of each block from the root down. */
  readonly path: string;
}

/** Without a transformation its fields are null. */
export interface TransformedTreeRow extends TreeRow {
  readonly transformed_content: string | null;
  readonly lossiness_score: number | null;
  readonly lossiness_level: LossinessLevel | null;
  readonly recovery_hint: string | null;
}

/** What documents are written from. */
export type DocumentRow = Pick<
  TransformedTreeRow,
  | "_id"
  | "source_uid"
  | "content"
  | "metadata"
  | "container"
  | "sequence"
  | "ctime"
  | "mtime"
  | "depth"
  | "transformed_content"
  | "lossiness_score"
> &
  // Those of the root alone.
  Annotations;
