import type { BlockMetadata } from "../../../framework/block-metadata.ts";

/** A page or block as the reader of graphs gives it. */
export interface DatabaseBlockRowInterface {
  readonly sourceUid: string;
  readonly content: string;
  readonly ctime: Date;
  readonly mtime: Date;
  readonly sequence: number;
  /** The parent's uid. */
  readonly container: string | null;
  readonly metadata: BlockMetadata;
  readonly structureType: "tree";
  readonly additionalDates: Readonly<Record<string, Date>>;
}

/** Blocks are made when they are needed: all of them at once may not fit into memory. */
export interface PendingBlock {
  readonly findUid: () => string;
  readonly build: () => DatabaseBlockRowInterface;
}

export interface PendingBlocks extends Iterable<PendingBlock> {
  readonly length: number;
}
