import type { UiBlock } from "./ui-block.ts";

/** What the window pages through: the top of the tree, or the children of some of its blocks. */
export const TREE_SCOPE_KINDS = ["top-level", "children"] as const;
export type TreeScopeKind = (typeof TREE_SCOPE_KINDS)[number];

export interface TreeScope {
  readonly scopeKind: TreeScopeKind;
  /** Null stands for the top level. Whatever is no id doesn't count. */
  readonly parentIds: readonly unknown[];
}

/** A picture of a bookmark in a folder, out of the vault's link previews. */
export interface StoredCoverImage {
  readonly sha256: string;
  readonly title: string | null;
  readonly alt?: string | undefined;
  readonly width?: number | undefined;
  readonly height?: number | undefined;
}

export interface CoverImage extends StoredCoverImage {
  /** The address under which the window can load it. */
  readonly localUri: string;
}

/** A block as the child of its parent. */
export interface UiTreeBlock<Cover extends StoredCoverImage = CoverImage> extends UiBlock {
  readonly depth: 0;
  readonly treeDepth: 0;
  readonly treeOriginalDepth: 0;
  readonly treeParentId: number | null;
  /** Orders the rows of a scope, whatever its sorts. */
  readonly treeSortPath: string;
  /** There are children that the filters let through. */
  readonly treeHasChildren: boolean;
  /** How much a search has found in it, however deep. Absent where nothing in it was found. */
  readonly treeFoundCount?: number;
  readonly bookmarkFolderCoverImages?: readonly Cover[];
}

export interface TreeScopePosition {
  readonly found: boolean;
  /** From 0; -1 for a block that isn't in the scope. */
  readonly offset: number;
  readonly pageStartOffset: number;
  readonly pageSize: number;
}
