import type { PathNode } from "../channels/filesystem.ts";
import type { Refusal } from "./refusal.ts";

export interface ExportContents {
  readonly fileCount: number;
  readonly totalBytes: number;
  readonly pictureCount: number;
  readonly recordingCount: number;
  readonly documentCount: number;
}

/** Something that one import would read. */
export interface RecognisedExport extends Omit<PathNode, "children"> {
  /** Whether more speaks for it than the kind of its files. */
  readonly isCertain: boolean;
  /** Whether no other service's export looks like it. */
  readonly isUnmistakable: boolean;
  /** Whether its content says so, or the kind of its files alone makes such a source. */
  readonly isProven: boolean;
  /** It is an archive, or lies in one. */
  readonly isPacked?: boolean;
  /** Unknown when there is too much to look at. */
  readonly contents?: ExportContents;
  /** Of several files that are imported together. The export's own path and name are those of the first. */
  readonly files?: readonly PathNode[];
  /** The folder that they all lie in, when it was chosen itself. */
  readonly folderName?: string;
  /** Which of all chosen files stay out. Unknown when there is too much to look at, or several exports. */
  readonly refused?: readonly RefusedFiles[];
}

/** What chosen files, folders and archives hold for one importer. The import itself looks closer. */
export interface Recognition<Found = RecognisedExport> {
  /** What was chosen, or else the exports inside it, latest first. */
  readonly exports: readonly Found[];
  /** Why there is none. */
  readonly obstacle?: Refusal;
}

export interface RecognitionRequest {
  readonly paths: readonly string[];
  /** The importer that is to read them. */
  readonly kind: string;
}

/** A source of the vault that an export goes on with. */
export interface KnownSource {
  readonly guid: string;
  readonly name: string;
}

/** Whose an export is. */
export interface ExportOwner {
  /** The name of the block that stands for the account. Null when the export doesn't tell it. */
  readonly account: string | null;
  /** The only source that has entries of the account. */
  readonly source: KnownSource | null;
}

/** How much an export holds, as its importer tells before the import. */
export interface ExportCounts {
  readonly counts: readonly { readonly count: number; readonly unit: readonly [one: string, many: string] }[];
  /** Only a part was looked at: there is at least so much. */
  readonly isPart: boolean;
}

/** A kind of source that somebody could make of files. */
export interface PossibleKind {
  readonly kind: string;
  /** So many of the files it wouldn't take. */
  readonly leftOutCount: number;
}

/** What one import could make of something that was chosen without saying what it is. */
export interface SortedExport {
  readonly paths: readonly string[];
  readonly name: string;
  /** Those for which most speaks. Several when nobody can tell which it is. */
  readonly kinds: readonly string[];
  /** All that could read it or say what it lacks. */
  readonly possibleKinds: readonly PossibleKind[];
  /** Whether nothing but the kind of its files speaks for any of them. */
  readonly isGuess: boolean;
  /** So many files it takes. Unknown when there is too much to look at. */
  readonly fileCount?: number;
  /** What other imports take from its folder. For the setting of the same name. */
  readonly broughtByOthers?: readonly string[];
}

/** What no import takes, and why. */
export interface RefusedFiles extends Refusal {
  /** Of the file, folder or archive that was chosen. */
  readonly name: string;
  readonly fileCount: number;
  /** The path of the folder or archive of which imports take the rest. */
  readonly place?: string;
}

/** Each file below what was chosen is part of one of the exports, or was refused. */
export interface SortedExports {
  readonly exports: readonly SortedExport[];
  readonly refused: readonly RefusedFiles[];
  /** For whoever wants everything to be of one kind. None when there is too much to look at. */
  readonly possibleKinds: readonly PossibleKind[];
}
