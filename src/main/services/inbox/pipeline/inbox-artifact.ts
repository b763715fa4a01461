import type { LeftOutFiles } from "../../../../../shared/imports/import-input.ts";
import type { UnpackedSource } from "../../../features/import-v2/archives/unpacked-source.ts";

/** A file of the inbox that is ready to be imported. */
export interface InboxArtifact {
  /** The importer's id. */
  readonly plugin: string;
  readonly source: UnpackedSource;
  /** The archive from which it was unpacked for the import alone, or the place in it. */
  readonly archivePath?: string;
  /** The name of the file that was put into the inbox. */
  readonly artifactName: string;
  /** The name that the importer gives to the account whose export it is. */
  readonly account?: string;
  /** What of the archive its importer doesn't take. */
  readonly leftOut?: readonly LeftOutFiles[];
}

export type InboxDetection =
  | { readonly kind: "file"; readonly plugin: string; readonly path: string }
  | {
      readonly kind: "archive";
      readonly plugin: string;
      readonly zipPath: string;
      /** The one file or folder of it that is wanted. */
      readonly member?: string;
      readonly leftOut?: InboxArtifact["leftOut"];
    }
  | { readonly kind: "unsupported"; readonly reason: string };
