interface ResolvedBlock {
  readonly _id: unknown;
  readonly content: unknown;
  readonly ctime: unknown;
  readonly metadata: unknown;
}

/** What the assistant's memory keeps of a block that it looked up. */
export function projectResolvedBlock<Block extends ResolvedBlock>({
  block,
}: {
  readonly block: Block;
}): { readonly block: Pick<Block, keyof ResolvedBlock> } {
  const { _id, content, ctime, metadata } = block;
  return { block: { _id, content, ctime, metadata } };
}
