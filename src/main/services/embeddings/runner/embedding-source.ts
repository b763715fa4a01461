import type { EmbeddedBlock } from "./embedding-text-context.ts";

export interface SourceBlock extends EmbeddedBlock {
  /** Where to go on after this block. */
  readonly position: string;
  /** JSON list of its ancestors, the root first. */
  readonly id_path: string | null;
  /** The name that it had before. */
  readonly previous_uid?: string | null;
}

/** Where a job finds what is to be embedded. Both lists can be as long as a vault. */
export interface EmbeddingSource {
  /** Whether the vector store is to forget first what the datastore has no more. */
  readonly isWhole: boolean;
  /** Blocks that are gone, or have no text any more. */
  removedBlocks(): Iterable<string>;
  /** Names that no block has any more. Their vectors serve those that have other names now, and go last. */
  formerNames(): Iterable<string>;
  /** Those with text to embed, from a position on. */
  blocksAfter(position: string | undefined): Iterable<SourceBlock>;
  findBlock(sourceUid: string): EmbeddedBlock | undefined;
  /** The name of a block that lies directly in another one and has this text. */
  findRepetition(sourceUid: string, text: string): string | undefined;
  close(): void;
}
