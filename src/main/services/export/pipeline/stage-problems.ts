/** Its details tell how many files are `missing`. */
export const RESOURCES_MISSING = "RESOURCES_MISSING";

export interface StageWarning {
  readonly stage: string;
  readonly code: string;
  readonly message: string;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly timestamp: number;
}

export interface StageError extends StageWarning {
  /** False when the export can't succeed any more. */
  readonly recoverable: boolean;
}
