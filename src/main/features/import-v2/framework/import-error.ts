export const ImportErrorCode = {
  CANCELLED: "CANCELLED",
  INVALID_INPUT: "INVALID_INPUT",
  PLUGIN_NOT_FOUND: "PLUGIN_NOT_FOUND",
  EXTRACTION_FAILED: "EXTRACTION_FAILED",
  TRANSFORMATION_FAILED: "TRANSFORMATION_FAILED",
  MEMORY_EXHAUSTED: "MEMORY_EXHAUSTED",
  SCHEMA_INCOMPATIBLE_UPDATE_BLOCKED: "SCHEMA_INCOMPATIBLE_UPDATE_BLOCKED",
  PROJECT_DATASTORE_RECONCILE_REQUIRES_REGION_SCOPE: "PROJECT_DATASTORE_RECONCILE_REQUIRES_REGION_SCOPE",
  PROJECT_DATASTORE_REGION_SCOPE_NOT_WORKSPACE_ROOT: "PROJECT_DATASTORE_REGION_SCOPE_NOT_WORKSPACE_ROOT",
  MASS_DELETION_BLOCKED: "MASS_DELETION_BLOCKED",
  DATABASE_WRITE_FAILED: "DATABASE_WRITE_FAILED",
  IMPORT_SOURCE_STALE: "IMPORT_SOURCE_STALE",
} as const;

export type ImportErrorCode = (typeof ImportErrorCode)[keyof typeof ImportErrorCode];

/** Why an import could not go on. */
export class ImportError extends Error {
  override readonly name: string = "ImportError";
  readonly code: ImportErrorCode;
  readonly details: Readonly<Record<string, unknown>> | undefined;

  constructor(
    code: ImportErrorCode,
    message: string,
    details?: Readonly<Record<string, unknown>>,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    this.details = details;
  }
}
