export interface ArchivedSourceFile {
  readonly name: string;
  readonly sourcePath: string;
  readonly sizeBytes: number;
  /** Its SHA-256 in hexadecimal, if the importer knows it. */
  readonly checksum?: string | undefined;
}

export interface SourceArchiveEntry {
  readonly kind: string;
  readonly sizeBytes?: number;
  readonly [key: string]: unknown;
}

interface AnySourceArchive {
  /** Whether the archived source also holds media that the import copies out as resources. */
  readonly containsEmbeddedMedia: boolean;
  /** When true, a failed copy fails the import. */
  readonly required?: boolean;
  readonly description?: string;
}

/** What of its source an import keeps beside its blocks. */
export type SourceArchiveDescriptor = AnySourceArchive &
  (
    | { readonly type: "file" | "archive"; readonly file: ArchivedSourceFile }
    | { readonly type: "files"; readonly files: readonly ArchivedSourceFile[] }
    | {
        readonly type: "directory";
        readonly dirName: string;
        readonly sourcePath: string;
        /** Names of files and folders below it, or their places in it: "/old/a.mbox". */
        readonly excludePatterns?: readonly string[];
        /** Of what the importer reads in it, as far as that is known. Only logs tell it. */
        readonly totalSizeBytes: number;
      }
    | {
        readonly type: "manifest";
        readonly rootPath: string;
        readonly entries: readonly SourceArchiveEntry[];
      }
  );
