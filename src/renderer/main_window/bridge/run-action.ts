import type { ActionRequest } from "../../../../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../../../../shared/channels/actions.ts";
import type { RendererInvocableActionId } from "../../../main/window/actions/renderer-invocable-action-ids.ts";
import { askForOutcome } from "./ask.ts";
import { bridge } from "./bridge.ts";
import { RequestError } from "./request-error.ts";

/** Runs one of the actions that are open to pages, until the signal ends it. What it refuses is a `RequestError`. */
export async function runAction<Data>(
  actionId: RendererInvocableActionId,
  input: ActionRequest["input"],
  signal?: AbortSignal,
): Promise<Data> {
  const request: ActionRequest = { actionId, input, ...(signal && { requestId: idEndedBy(signal) }) };
  const answer = await askForOutcome(ActionRegistryIpcChannel.INVOKE, request);
  if (answer.success) return answer.data as Data;
  throw new RequestError(actionId, answer.error.message, answer.error.type);
}

function idEndedBy(signal: AbortSignal): string {
  signal.throwIfAborted();
  const requestId = crypto.randomUUID();
  const cancel = () => bridge.send(ActionRegistryIpcChannel.CANCEL, requestId);
  signal.addEventListener("abort", cancel, { once: true });
  return requestId;
}
