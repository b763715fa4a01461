import type { MissingParts } from "../completeness/find-missing.ts";
import type { MarkdownProjectionSummary } from "./markdown-projection-summary.ts";

export interface SourceSelectionMetadata {
  readonly totalBlocks: number;
  readonly rootCount: number;
  readonly maxTreeDepth: number;
  readonly sourceFormat: string;
  /** The datastore's guid. */
  readonly datastoreId: string;
}

export interface TransformationMetadata {
  readonly blocksTransformed: number;
  readonly rulesApplied: readonly string[];
  readonly referencesDiscovered: number;
}

export interface RulesAnalysisMetadata {
  readonly totalLossiness: number;
  /** From 0 to 1. */
  readonly averageLossiness: number;
  readonly irreversibleCount: number;
}

export interface ReferenceResolutionMetadata {
  readonly resolved: number;
  readonly unresolvable: number;
  readonly deferred: number;
}

export interface FootnoteDefinition {
  /** The label without its brackets. */
  readonly id: string;
  readonly content: string;
  readonly blockId: number;
}

export interface ContentAssemblyMetadata {
  readonly assembledBlocks: number;
  /** By the root's id. */
  readonly footnoteDefinitions: ReadonlyMap<number, readonly FootnoteDefinition[]>;
  readonly footnoteCount: number;
}

export interface FormatRenderingResult {
  readonly filesCreated: number;
  readonly totalBytes: number;
  readonly treesProcessed: number;
  /** Names in the render folder. */
  readonly renderedFiles: readonly string[];
  readonly markdownProjection?: MarkdownProjectionSummary;
}

export interface ValidationMetadata {
  readonly passed: boolean;
  readonly warnings: readonly string[];
  readonly errors: readonly string[];
}

export interface FinalizationMetadata {
  readonly exportId: string;
  readonly completedAt: number;
  /** From 0 to 100. */
  readonly qualityScore: number;
}

/** What arrived in the output folder. */
export interface DeliveredFiles {
  readonly files: readonly string[];
  readonly totalSizeBytes: number;
}

export interface PackagingMetadata extends DeliveredFiles {
  /** The files lie there as they were rendered, without a sidecar. */
  readonly skipped: boolean;
  readonly packageDir: string;
  readonly sidecarPath?: string;
}

/** What stages leave for later ones. */
export interface StageMetadata {
  readonly sourceSelection: SourceSelectionMetadata;
  readonly transformation: TransformationMetadata;
  readonly rulesAnalysis: RulesAnalysisMetadata;
  readonly referenceResolution: ReferenceResolutionMetadata;
  readonly contentAssembly: ContentAssemblyMetadata;
  readonly formatRendering: FormatRenderingResult;
  readonly validation: ValidationMetadata;
  readonly finalization: FinalizationMetadata;
  readonly packaging: PackagingMetadata;
  readonly completeness: MissingParts;
}
export type StageMetadataKey = keyof StageMetadata;
