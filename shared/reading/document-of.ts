interface Placed {
  readonly isBoundary: boolean;
  readonly isEntry: boolean;
}

/** The conversation, note or file to which the last block of a path belongs. The path begins at the top. */
export function documentOf<Block extends Placed>(path: readonly Block[]): Block {
  return path.findLast(({ isBoundary, isEntry }) => isBoundary || isEntry) ?? path[0]!;
}
