/** A file that blocks of an import refer to and that is stored with them. */
export interface ResourceReference {
  readonly sourcePath: string;
  readonly originalName: string;
  /** The `source_uid` of the block that refers to it. */
  readonly referencedBy: string;
  readonly resourceType: string;
  readonly mimeType?: string;
  readonly sizeBytes?: number;
  readonly sha256?: string;
}
