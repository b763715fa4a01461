export interface BundleLogFile {
  /** In the folder of the logs. */
  readonly name: string;
  /** The copy that is packed. */
  readonly path: string;
  readonly originalSizeBytes: number;
  /** Whether the copy holds only the log's end. */
  readonly wasTailed: boolean;
}

export const MAX_LOG_FILE_BYTES = 5 * 1024 * 1024;
export const LOG_RETENTION_DAYS = 7;
