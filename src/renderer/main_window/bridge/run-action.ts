import type { ActionAnswer, ActionRequest } from "../../../../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../../../../shared/channels/actions.ts";
import { ask } from "./ask.ts";
import { RequestError } from "./request-error.ts";

/** Runs one of the actions that are open to pages. What it refuses is a `RequestError`. */
export async function runAction<Data>(actionId: string, input: ActionRequest["input"]): Promise<Data> {
  const request: ActionRequest = { actionId, input };
  const answer = await ask<ActionAnswer<Data>>(ActionRegistryIpcChannel.INVOKE, request);
  if (answer.success) return answer.data;
  throw new RequestError(actionId, answer.error.message, answer.error.type);
}
