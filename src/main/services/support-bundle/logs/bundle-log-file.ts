export interface BundleLogFile {
  /** In the folder of the logs, where it may be packed. */
  readonly name: string;
  /** The copy that is packed. */
  readonly path: string;
  /** Unpacked. */
  readonly originalSizeBytes: number;
  /** Whether the copy holds only the log's end. */
  readonly wasTailed: boolean;
}

export const MAX_LOG_FILE_BYTES = 5 * 1024 * 1024;
export const LOG_RETENTION_DAYS = 7;
