import type { ActionAnswer, ActionRequest } from "../../../../../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../../../../../shared/channels/actions.ts";
import type { BlockAiMetadataPreviewResult } from "../../../../main/services/local-models/utility/block-preview/create-block-ai-metadata-preview-action.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { chooseTexts } from "./choose-texts.ts";
import type { SuggestionSubject } from "./suggestion-request.ts";

export type Suggestion = NonNullable<BlockAiMetadataPreviewResult["preview"]>;

/** Has the small model inside the application read the texts. What it refuses has a code. */
export async function askForSuggestion(
  database: string,
  subjects: readonly SuggestionSubject[],
): Promise<Suggestion> {
  const channel = ActionRegistryIpcChannel.INVOKE;
  const blockIds = await chooseTexts(database, subjects);
  const request: ActionRequest = { actionId: "block.previewAiMetadata", input: { blockIds, database } };
  const answer = await ask<ActionAnswer<BlockAiMetadataPreviewResult>>(channel, request);
  if (!answer.success) throw new RequestError(channel, answer.error.message, answer.error.type);
  const { preview, error } = answer.data;
  if (preview) return preview;
  throw new RequestError(channel, error?.message ?? "", error?.code);
}
