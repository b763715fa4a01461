export interface ExportStatistics {
  readonly totalBlocks: number;
  /** Documents that should have been written. */
  readonly rootCount: number;
  readonly transformedBlocks: number;
  readonly resolvedReferences: number;
  readonly unresolvedReferences: number;
  /** Files that arrived in the output folder. */
  readonly filesCreated: number;
  readonly totalBytes: number;
  /** From 0 to 1. */
  readonly averageLossiness: number;
  /** From 0 to 100. */
  readonly qualityScore: number;
}
