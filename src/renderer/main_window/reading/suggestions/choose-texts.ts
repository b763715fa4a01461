import {
  MAX_BLOCK_CHARS,
  MAX_PREVIEW_BLOCKS,
  MAX_PREVIEW_CHARS,
} from "../../../../../shared/actions/block-preview-limits.ts";
import { DocumentIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type {
  GetDocumentRequest,
  GetDocumentResponse,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import { ask } from "../../bridge/ask.ts";
import type { SuggestionSubject } from "./suggestion-request.ts";

/** For what the model is told about each text besides its words. */
const CHARS_AROUND_TEXT = 300;

/** Mostly, an entry itself is no more than its title: what it says begins right below. */
export async function chooseTexts(
  database: string,
  subjects: readonly SuggestionSubject[],
): Promise<number[]> {
  const textsEach = Math.floor(MAX_PREVIEW_BLOCKS / subjects.length);
  if (textsEach <= 1) return subjects.map(({ _id }) => _id);
  const charsEach = MAX_PREVIEW_CHARS / subjects.length;
  const chosen = subjects.map(async ({ _id }) => {
    const request: GetDocumentRequest = {
      database,
      rootId: String(_id),
      maxDepth: 1,
      limit: textsEach,
      maxTextLength: MAX_BLOCK_CHARS,
    };
    const { blocks } = await ask(DocumentIpcChannel.GET_DOCUMENT, request);
    return takeWhatFits(blocks, charsEach);
  });
  return [...new Set((await Promise.all(chosen)).flat())];
}

function takeWhatFits(blocks: GetDocumentResponse["blocks"], chars: number): number[] {
  let left = chars;
  const fitting = blocks.filter(({ content }, index) => {
    left -= content.length + CHARS_AROUND_TEXT;
    return index === 0 || left >= 0;
  });
  return fitting.map(({ _id }) => _id);
}
