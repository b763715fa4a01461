export interface DeletionProgress {
  readonly deletedBlocks: number;
  readonly totalBlocks: number;
}

export interface DeletionOptions {
  /** Unless false, what was imported goes as well. */
  readonly deleteFiles?: boolean | undefined;
  /** The next deletion from this vault begins right after this one, and overwrites for both what is left in the file. */
  readonly isFollowed?: boolean;
  onProgress?(progress: DeletionProgress): void;
}

export interface DeletionSweepOutcome {
  /** By this run: an earlier one may have deleted others. */
  readonly blocksDeleted: number;
  readonly filesDeleted: boolean;
  /** Whether it stopped between two batches because the application ends. */
  readonly aborted: boolean;
}

export type ResumeDeletionOutcome =
  | { readonly ok: true; readonly blocksDeleted: number }
  | {
      readonly ok: false;
      readonly reason: "not_found" | "not_resumable" | "aborted" | "error";
      readonly blocksDeleted?: number;
    };
