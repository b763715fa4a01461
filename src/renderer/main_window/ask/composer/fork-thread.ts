import type { ForkThreadRequest } from "../../../../../shared/agent/agent-requests.ts";
import type { ForkRefusal } from "../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { dismissToast, notify, putToast } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";

/** Longer than it can take: the notice leaves when it is done. */
const FORKING_MS = 60 * 60_000;

/** Gives the id of the conversation that goes on. */
export async function forkThread(request: ForkThreadRequest): Promise<string> {
  return (await ask(AgentIpcChannel.FORK_THREAD, request)).newThreadId;
}

/** Without an agreed price, the main part asks about a high one. */
export async function forkOnceAllowed(
  request: ForkThreadRequest,
  onForked: (threadId: string) => void,
): Promise<void> {
  const id = `forking ${request.sourceThreadId}`;
  const message = "The price has risen. Kestrune goes on with the conversation once you allow it.";
  putToast({ id, kind: "info", message, duration: FORKING_MS });
  try {
    onForked(await forkThread(request));
  } catch (error) {
    if (isRefusal(error, "rejected")) return;
    notify("error", `The conversation could not go on there. ${explainBriefly(error)}`);
  } finally {
    dismissToast(id);
  }
}

export const isRefusal = (error: unknown, refusal: ForkRefusal): boolean =>
  error instanceof RequestError && error.code === refusal;
