interface WrittenBlock {
  readonly content: string;
  readonly metadata?: { readonly blockType?: unknown; readonly rawContent?: unknown } | undefined;
}

/** What was written for a block. The content of a callout has lost its markup. */
export function writtenTextOf({ content, metadata }: WrittenBlock): string {
  const { blockType, rawContent } = metadata ?? {};
  return blockType === "callout" && typeof rawContent === "string" ? rawContent : content;
}
