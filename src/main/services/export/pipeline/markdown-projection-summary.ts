/*
 * Describes a Markdown projection as read-only data: its artifacts with their blocks and
 * templates, and notes on what was lost, each tied to a block.
 */
import type { ProjectionLayout } from "../../../../../shared/exports/export-options.ts";

/** Something that a Markdown document can't show as it was. */
export interface ProjectionNote {
  readonly code: string;
  readonly message: string;
  readonly blockId: number;
}

export interface ProjectionArtifactSummary {
  readonly filename: string;
  readonly rootBlockIds: readonly number[];
  readonly templateId: string;
  readonly blockCount: number;
  readonly notes: readonly ProjectionNote[];
}

/**
 * The types don't tie the counts and notes here to those of the artifacts, so whoever builds a
 * summary has to keep them in agreement.
 */
export interface MarkdownProjectionSummary {
  readonly profile: string;
  readonly artifactLayout: ProjectionLayout;
  readonly selectionType: string;
  readonly artifacts: readonly ProjectionArtifactSummary[];
  readonly templates: readonly { readonly id: string; readonly artifactCount: number }[];
  readonly lossinessNotes: readonly ProjectionNote[];
}
