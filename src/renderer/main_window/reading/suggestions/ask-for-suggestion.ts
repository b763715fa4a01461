import type { BlockAiMetadataPreviewResult } from "../../../../main/services/local-models/utility/block-preview/create-block-ai-metadata-preview-action.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { runAction } from "../../bridge/run-action.ts";
import { chooseTexts } from "./choose-texts.ts";
import type { SuggestionSubject } from "./suggestion-request.ts";

export type Suggestion = NonNullable<BlockAiMetadataPreviewResult["preview"]>;

const ACTION = "block.previewAiMetadata";

let earlier: Promise<unknown> = Promise.resolve();

/**
 * Has the small model inside the application read the texts. What it refuses has a code. It takes one request at a time,
 * and needs a moment to leave one for which nobody waits any more.
 */
export function askForSuggestion(
  database: string,
  subjects: readonly SuggestionSubject[],
  signal: AbortSignal,
): Promise<Suggestion> {
  const suggestion = earlier.then(() => askModel(database, subjects, signal));
  earlier = suggestion.catch(() => {});
  return suggestion;
}

async function askModel(
  database: string,
  subjects: readonly SuggestionSubject[],
  signal: AbortSignal,
): Promise<Suggestion> {
  signal.throwIfAborted();
  const blockIds = await chooseTexts(database, subjects);
  const input = { blockIds, database };
  const { preview, error } = await runAction<BlockAiMetadataPreviewResult>(ACTION, input, signal);
  if (preview) return preview;
  throw new RequestError(ACTION, error?.message ?? "", error?.code);
}
