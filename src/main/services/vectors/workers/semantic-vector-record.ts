/** An embedded text on its way to the vault's vector store, whichever that is. */
export interface SemanticVectorRecord {
  /** Unique: writing it again replaces the earlier text and vector. */
  readonly itemGuid: string;
  /** The embedded block's `source_uid`. */
  readonly canonicalGuid: string;
  readonly canonicalTable: string;
  /** Such as "blocks.text.768". */
  readonly collectionKey: string;
  /** How the text was built. */
  readonly representation: string;
  readonly contentText: string | null;
  readonly embedding: readonly number[];
}

/** A text that waits for its vector. */
export type SemanticTextRecord = Omit<SemanticVectorRecord, "embedding"> & {
  /** The `itemGuid` that it had under another name. */
  readonly earlierItemGuid?: string;
  /** Of a message, the `itemGuid` of the paragraph that says the same, and the other way round. */
  readonly twinItemGuid?: string;
};

/** A text as it was last embedded. */
export interface EmbeddedText {
  readonly contentHash: string;
  readonly embedding: readonly number[];
}

/** How many records were written, and how many were not. */
export interface VectorWriteCounts {
  readonly upsertedCount: number;
  readonly failedCount: number;
}
