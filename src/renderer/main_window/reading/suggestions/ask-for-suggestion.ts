import type { ActionAnswer, ActionRequest } from "../../../../../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../../../../../shared/channels/actions.ts";
import type { BlockAiMetadataPreviewResult } from "../../../../main/services/local-models/utility/block-preview/create-block-ai-metadata-preview-action.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { chooseTexts } from "./choose-texts.ts";
import type { SuggestionSubject } from "./suggestion-request.ts";

export type Suggestion = NonNullable<BlockAiMetadataPreviewResult["preview"]>;

let earlier: Promise<unknown> = Promise.resolve();

/**
 * Has the small model inside the application read the texts. What it refuses has a code. It takes one request at a time
 * and finishes also those for which nobody waits any more.
 */
export function askForSuggestion(
  database: string,
  subjects: readonly SuggestionSubject[],
  signal: AbortSignal,
): Promise<Suggestion> {
  const suggestion = earlier.then(() => {
    signal.throwIfAborted();
    return askModel(database, subjects);
  });
  earlier = suggestion.catch(() => {});
  return suggestion;
}

async function askModel(database: string, subjects: readonly SuggestionSubject[]): Promise<Suggestion> {
  const channel = ActionRegistryIpcChannel.INVOKE;
  const blockIds = await chooseTexts(database, subjects);
  const request: ActionRequest = { actionId: "block.previewAiMetadata", input: { blockIds, database } };
  const answer = await ask<ActionAnswer<BlockAiMetadataPreviewResult>>(channel, request);
  if (!answer.success) throw new RequestError(channel, answer.error.message, answer.error.type);
  const { preview, error } = answer.data;
  if (preview) return preview;
  throw new RequestError(channel, error?.message ?? "", error?.code);
}
