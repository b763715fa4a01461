import { bodyTextOf, type EmbeddedBlock, type EmbeddingTextContext } from "./embedding-text-context.ts";

const TITLE_CHARS = 120;

/** What a block says, below the title of what it belongs to. `read` gives the text of either. */
export function composeWithTitle(
  { block, boundaryChain }: EmbeddingTextContext,
  read: (block: EmbeddedBlock) => string = bodyTextOf,
): string {
  const body = read(block);
  const title = boundaryChain[0] && firstLineOf(read(boundaryChain[0]));
  return title && !body.startsWith(title) ? `${title}\n${body}` : body;
}

function firstLineOf(text: string): string {
  return text.split("\n", 1)[0]!.slice(0, TITLE_CHARS).trim();
}
