import type { DeletionConsent } from "./deletion-consent.ts";

/** A file of the user's that an import reads. */
export interface ImportSourceFile {
  readonly path: string;
  readonly name: string;
  readonly size: number;
  readonly mimeType?: string;
}

export type ImportSource =
  | ({ readonly type: "file" } & ImportSourceFile)
  | { readonly type: "files"; readonly files: readonly ImportSourceFile[] }
  | {
      readonly type: "directory";
      readonly path: string;
      /** True when absent. */
      readonly recursive?: boolean;
      readonly includePatterns?: readonly string[];
      readonly excludePatterns?: readonly string[];
    }
  | { readonly type: "data"; readonly data: unknown; readonly sourceId?: string };

export interface ImportRequestMetadata {
  readonly scheduleTaskId?: string;
  readonly trigger?: string;
  readonly sourceEventSequence?: number;
  readonly batchId?: string;
  readonly batchIndex?: number;
  readonly batchTotal?: number;
  readonly resolvedDatastoreNumericId?: number;
  readonly resolvedDatastoreGuid?: string;
  readonly resolvedDatastoreName?: string;
  readonly triggeredBy?: string;
  readonly retryCount?: number;
  readonly originalDatasourceName?: string;
  /** Where the user knows the source from, when the import reads a copy that is gone afterwards. */
  readonly originalSourceUri?: string;
  /** Where the folder lay of which a copy is read. */
  readonly copiedFrom?: string;
  /** Whether that copy has all that the source holds. */
  readonly isWholeSource?: boolean;
  /**
   * The imports of exports of the same account that were asked for just before. If one of them has made a source by the
   * time that this one has its turn, it goes on with that; otherwise it makes the source itself.
   */
  readonly joins?: readonly string[];
  /** Whether the inbox has asked for it. */
  readonly inboxDispatched?: boolean;
  /** What stays out of all that was chosen. The result of the import tells of it. */
  readonly leftOut?: readonly LeftOutFiles[];
  /** Whether the vault has kept later states than these. Only the event of the import tells it. */
  readonly keepsAll?: boolean;
  readonly [key: string]: unknown;
}

/** What an import doesn't take of all that was chosen. */
export interface LeftOutFiles {
  /** Of what was chosen. */
  readonly name: string;
  /** With what would help. */
  readonly reason: string;
  readonly fileCount: number;
}

/** A request to import a source into a new datastore, or into an existing one as an update. */
export interface ImportInput extends DeletionConsent {
  /** The active vault when absent. */
  readonly vaultId?: string;
  readonly datasourceName: string;
  readonly datastoreName: string;
  readonly datastoreDescription: string;
  /** The GUID of the datastore to update. */
  readonly datastoreId?: string;
  readonly importType: "manual" | "auto";
  /** Whether a person has described it in a form. Only the window can say so: other new sources may begin closed. */
  readonly isFromForm?: boolean;
  readonly source: ImportSource;
  readonly pluginConfig?: Readonly<Record<string, unknown>>;
  readonly delimiters?: unknown;
  /** Parses the datastore's blocks anew, without a source. */
  readonly forceReparse?: boolean;
  /** Limits an update to the tree below this block. */
  readonly regionScope?: { readonly rootId: number };
  /** One datastore for each file of the source. */
  readonly datastoreMode?: "per-file";
  readonly perFileNames?: readonly string[];
  readonly metadata?: ImportRequestMetadata;
}
