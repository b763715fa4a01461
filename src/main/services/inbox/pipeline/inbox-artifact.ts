export type InboxSource =
  | { readonly type: "file" | "directory"; readonly path: string }
  /** Files of one archive that make one source together. */
  | { readonly type: "files"; readonly paths: readonly string[] };

/** A file of the inbox that is ready to be imported. */
export interface InboxArtifact {
  /** The importer's id. */
  readonly plugin: string;
  readonly source: InboxSource;
  /** Whether the source is gone after its import. */
  readonly isUnpacked: boolean;
  /** The name of the file that was put into the inbox. */
  readonly artifactName: string;
}

export type InboxDetection =
  | { readonly kind: "file"; readonly plugin: string; readonly path: string }
  | { readonly kind: "archive"; readonly plugin: string; readonly zipPath: string }
  | { readonly kind: "unsupported"; readonly reason: string };
