import { composeWithTitle } from "./compose-with-title.ts";
import { findDatasourceDescriber } from "./datasource-describers.ts";
import type { EmbeddingTextContext } from "./embedding-text-context.ts";

/** The text of which a block's vector is made. It names what the block belongs to, since few blocks say that themselves. */
export function composeEmbeddingText(context: EmbeddingTextContext): string {
  const describe = findDatasourceDescriber(context.datasourceName);
  const text = describe ? describe(context) : composeWithTitle(context);
  // A title may be cut in the middle of a character, for which services would refuse all texts of a request.
  return text.toWellFormed();
}
