import type { ElementCounts, ElementPatterns } from "./count-elements.ts";
import type { VersionStamp } from "./version-stamp.ts";

/** What an import's source holds, as found without its importer. */
export interface SourceInventory {
  readonly pluginId: string;
  /** A file or a folder. */
  readonly filePath: string;
  readonly fileSize: number;
  readonly fileHash: string;
  readonly recordCount: number;
  readonly contentChars: number;
  /** Attachments that the source's text holds in encoded form. */
  readonly binaryChars: number;
  readonly formatOverhead: number;
  readonly contentDensity: number;
  readonly records: readonly SourceRecord[];
  readonly elements: ElementCounts;
  /** How the same elements are found in the content of blocks. */
  readonly elementPatterns: ElementPatterns;
  readonly resources: ResourceSummary;
  readonly versionStamp: VersionStamp;
  readonly componentInventory?: ComponentInventory;
}

/** One note, conversation, mail, page or row. */
export interface SourceRecord {
  readonly id: string;
  /** By which the record's root block is found. */
  readonly title: string;
  readonly contentChars: number;
  readonly timestamps: SourceTimestamps;
  readonly tags: readonly string[];
  readonly resourceCount: number;
  readonly elements: ElementCounts;
  readonly attributes: SourceAttributes;
}

/** In milliseconds. What the source doesn't tell is absent. */
export interface SourceTimestamps {
  readonly created?: number;
  readonly modified?: number;
}

export interface SourceAttributes {
  readonly _rawContent: string;
  readonly [name: string]: unknown;
}

export interface ResourceSummary {
  readonly total: number;
  readonly byMimeType: Readonly<Record<string, number>>;
  readonly totalBase64Chars: number;
  readonly estimatedBinaryBytes: number;
}

export type ComponentCategory =
  | ("entries" | "images" | "videos" | "audio" | "attachments" | "links")
  | ("tables" | "code_blocks" | "lists" | "headings" | "tags" | "mentions");

export type ComponentInventory = Readonly<Partial<Record<ComponentCategory, number>>>;

/** Reads a source by its absolute path. Holds nothing between calls and writes nothing into the source. */
export type SourceAnalyzer = (sourcePath: string, versionInput: unknown) => Promise<SourceInventory>;
