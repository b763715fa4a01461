export interface BlockSideStats {
  readonly totalBlocks: number;
  readonly rootBlocks: number;
  /** 0 to 1. */
  readonly nonEmptyBlockRate: number;
}
