export interface ExportStatistics {
  readonly totalBlocks: number;
  readonly rootCount: number;
  readonly transformedBlocks: number;
  readonly resolvedReferences: number;
  readonly unresolvedReferences: number;
  /** Files that arrived in the output folder. */
  readonly filesCreated: number;
  /** Entries that no document has, although the others have arrived. */
  readonly missingDocuments: number;
  /** Pictures and files that documents show, or files of a source that is given back. */
  readonly missingFiles: number;
  readonly totalBytes: number;
  /** From 0 to 1. */
  readonly averageLossiness: number;
  /** From 0 to 100. */
  readonly qualityScore: number;
}
