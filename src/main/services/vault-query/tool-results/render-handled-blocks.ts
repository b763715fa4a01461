interface HandledBlock {
  readonly handle: string;
  /** Escaped. */
  readonly content: string;
}

/** Puts each block below its handle, and all of them below the header. */
export function renderHandledBlocks(header: string, blocks: readonly HandledBlock[]): string {
  return [header, ...blocks.map(({ handle, content }) => `[${handle}]\n${content}`)].join("\n\n");
}
