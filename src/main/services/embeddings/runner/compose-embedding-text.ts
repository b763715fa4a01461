import { findDatasourceDescriber } from "./datasource-describers.ts";
import { bodyTextOf, type EmbeddingTextContext } from "./embedding-text-context.ts";

const TITLE_CHARS = 120;

/** The text of which a block's vector is made. It names what the block belongs to, since few blocks say that themselves. */
export function composeEmbeddingText(context: EmbeddingTextContext): string {
  const describe = findDatasourceDescriber(context.datasourceName);
  const text = describe ? describe(context) : composeWithTitle(context);
  // A title may be cut in the middle of a character, for which services would refuse all texts of a request.
  return text.toWellFormed();
}

function composeWithTitle({ block, boundaryChain }: EmbeddingTextContext): string {
  const body = bodyTextOf(block);
  const title = boundaryChain[0] && firstLineOf(bodyTextOf(boundaryChain[0]));
  return title && !body.startsWith(title) ? `${title}\n${body}` : body;
}

function firstLineOf(text: string): string {
  return text.split("\n", 1)[0]!.slice(0, TITLE_CHARS).trim();
}
