export interface ExportErrorDetails {
  /** The export must not go on without the stage that failed. */
  readonly fatal?: boolean;
  readonly [name: string]: unknown;
}

export class ExportError extends Error {
  override readonly name = "ExportError";
  readonly code: string;
  readonly details: ExportErrorDetails | undefined;

  constructor(message: string, code: string, details?: ExportErrorDetails, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    this.details = details;
  }
}

export const NOTHING_TO_EXPORT = "NOTHING_TO_EXPORT";

/** An export without any document is no success. */
export const nothingToExport = () =>
  new ExportError("There is nothing to export.", NOTHING_TO_EXPORT, { fatal: true });
