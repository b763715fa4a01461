/** What of a source was copied into an event package. */
export interface SourceArchiveResult {
  /** The names of the copied files. */
  readonly files: string[];
  /** The names of the copied folders. */
  readonly directories: string[];
  /** All copied files, those in folders included. */
  fileCount: number;
  totalBytesCopied: number;
  readonly containsEmbeddedMedia: boolean;
  filesSkipped: number;
  /** Whether a folder's copy lacks something of it: what could not be read, and links. */
  isPartial: boolean;
  /** The checksum of what that is. Nothing where nobody knows it. */
  leftOut?: string;
}
