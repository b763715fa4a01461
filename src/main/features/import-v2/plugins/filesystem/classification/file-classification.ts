/** What the window may offer to show a file with. */
export type PreviewRenderer = "base" | "blockified" | "media" | "text" | "promote" | "metadata";

export type BlockifierKey = "markdown" | "text" | "word" | "pdf" | "csv";

/** The importer that could bring the records in a file on its own. */
export interface PromoteTarget {
  readonly datasource: string;
  readonly sourceType: "file" | "archive";
  readonly confidence: "certain" | "likely" | "possible";
  /** By what it was recognised: its first bytes, or only its name. */
  readonly method: "signature" | "extension";
}

export interface FileClassification {
  readonly fileKind: string;
  /** Whether the content becomes blocks, or stays on the disk alone. */
  readonly treatment: "blockify" | "reference";
  readonly blockifierKey?: BlockifierKey;
  readonly previewRenderers: readonly PreviewRenderer[];
  readonly entitySubtype: "filesystem";
  readonly promoteTarget?: PromoteTarget;
  /** To the letter, where the vault is to keep it so. */
  readonly writtenText?: string;
}
