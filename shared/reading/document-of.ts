interface Placed {
  readonly isBoundary: boolean;
  readonly isEntry: boolean;
}

/** The conversation, note or file to which the last block of a path belongs. The path begins at the top. */
export function documentOf<Block extends Placed>(path: readonly Block[]): Block {
  // What an assistant has thought or called is a boundary within its conversation.
  return path.findLast(({ isEntry }) => isEntry) ?? path.findLast(({ isBoundary }) => isBoundary) ?? path[0]!;
}
