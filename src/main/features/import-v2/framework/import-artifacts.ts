import type { ResourceReference } from "./resource-reference.ts";

interface AnyArtifact {
  /** Which of the import's files it comes from. */
  readonly importFileIndex: number;
}

export interface ResourceArtifact extends AnyArtifact {
  readonly reference: ResourceReference;
  readonly payload?: unknown;
}

export interface ImportedDataSource {
  readonly sourcePath: string;
  readonly subdirName: string;
}

export interface DataSourceArtifact extends AnyArtifact {
  readonly dataSource: ImportedDataSource;
  readonly payload?: unknown;
}

export type ValidationSeverity = "error" | "fatal" | "warning";

export interface NewValidationEntry extends AnyArtifact {
  readonly severity: ValidationSeverity;
  readonly noteTitle: string;
  readonly message: string;
  readonly code?: string;
  readonly details?: unknown;
}

export interface ValidationEntry extends NewValidationEntry {
  readonly id: number;
}
