/** A stored file of a datastore's latest event. */
export interface UiResource {
  /** The stored file's name, which no other file of the event has. */
  readonly _id: string;
  readonly name: string;
  /** The name that the file had in its source. */
  readonly originalName: string;
  readonly path: string;
  readonly isDirectory: boolean;
  /** With its leading dot, or empty. */
  readonly extension: string;
  readonly size: number;
  /** Milliseconds since the epoch. */
  readonly mtime: number;
  readonly mimeType: string;
  readonly datastoreGuid: string;
  /** Where the file lies within the datastore's folder. */
  readonly rootPath: string;
  readonly vaultId: string;
  /** The source id of the block that uses the file, or empty. */
  readonly referencedBy: string;
}
