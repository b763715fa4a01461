import { MAX_PREVIEW_BLOCKS } from "../../../../../shared/actions/block-preview-limits.ts";
import { DocumentIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type { GetDocumentRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import { ask } from "../../bridge/ask.ts";
import type { SuggestionSubject } from "./suggestion-request.ts";

/** Mostly, an entry itself is no more than its title: what it says begins right below. */
export async function chooseTexts(
  database: string,
  subjects: readonly SuggestionSubject[],
): Promise<number[]> {
  const textsEach = Math.floor(MAX_PREVIEW_BLOCKS / subjects.length);
  if (textsEach <= 1) return subjects.map(({ _id }) => _id);
  const chosen = subjects.map(async ({ _id }) => {
    const request: GetDocumentRequest = {
      database,
      rootId: String(_id),
      maxDepth: 1,
      limit: textsEach,
      // Only their numbers go to the model.
      maxTextLength: 1,
    };
    const { blocks } = await ask(DocumentIpcChannel.GET_DOCUMENT, request);
    return blocks.map((block) => block._id);
  });
  return [...new Set((await Promise.all(chosen)).flat())];
}
