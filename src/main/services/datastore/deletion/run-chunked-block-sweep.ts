export interface BlockSweep {
  acquireGate(): Promise<void>;
  releaseGate(): void;
  /** Answers how many blocks it deleted. */
  deleteBatch(): Promise<number>;
  checkpoint(): Promise<void>;
  onProgress?(deletedBlocks: number, totalBlocks: number): void;
  shouldAbort?(): boolean;
}

export interface BlockSweepResult {
  readonly deleted: number;
  readonly aborted: boolean;
  /** Those that found blocks. */
  readonly batches: number;
}

/** Deletes batch after batch until one finds nothing. Others can write to the vault between the batches. */
export async function runChunkedBlockSweep(
  sweep: BlockSweep,
  { total, checkpointEveryBatches }: { readonly total: number; readonly checkpointEveryBatches: number },
): Promise<BlockSweepResult> {
  let deleted = 0;
  for (let batches = 0; ; ) {
    if (sweep.shouldAbort?.()) return { deleted, aborted: true, batches };
    const count = await deleteBatchInTurn(sweep);
    if (count === 0) return { deleted, aborted: false, batches };
    deleted += count;
    batches += 1;
    sweep.onProgress?.(deleted, total);
    // Otherwise the log of what was written would grow until the last batch.
    if (batches % checkpointEveryBatches === 0) await sweep.checkpoint();
  }
}

async function deleteBatchInTurn(sweep: BlockSweep): Promise<number> {
  await sweep.acquireGate();
  try {
    return await sweep.deleteBatch();
  } finally {
    sweep.releaseGate();
  }
}
