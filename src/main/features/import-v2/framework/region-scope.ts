/** The tree of blocks to which an import is limited, by the row of its root. */
export interface RegionScope {
  readonly rootId: number;
}
