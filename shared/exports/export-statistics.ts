export interface ExportStatistics {
  readonly totalBlocks: number;
  readonly rootCount: number;
  readonly transformedBlocks: number;
  readonly resolvedReferences: number;
  readonly unresolvedReferences: number;
  /** Files that arrived in the output folder. */
  readonly filesCreated: number;
  /** What could not be written or didn't arrive, although the rest did. */
  readonly missingDocuments: number;
  /** Pictures and files that documents show, and that could not be brought along. */
  readonly missingFiles: number;
  readonly totalBytes: number;
  /** From 0 to 1. */
  readonly averageLossiness: number;
  /** From 0 to 100. */
  readonly qualityScore: number;
}
