/*
 * Sends an answer to the main part and brings the cached list of questions in line with the
 * outcome. Success removes the question at once, while a failure first checks whether it is still
 * open before saying anything.
 */
import { useMutation, useQueryClient } from "@tanstack/react-query";
import type { HITLRespondRequest } from "../../../../shared/agent/agent-requests.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";
import { refetchAgents } from "../agents/use-agents.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { dropQuestion, isOpen } from "./use-questions.ts";

export type Answer = Omit<HITLRespondRequest, "requestId">;

/** Sends the user's answer. The question leaves when it has arrived. */
export function useAnswer({ id: requestId }: Pick<HITLRequest, "id">) {
  const queries = useQueryClient();
  return useMutation({
    mutationFn: (answer: Answer) => ask(AgentIpcChannel.HITL_RESPOND, { requestId, ...answer }),
    // It may hold a key.
    gcTime: 0,
    // The agents are read again only if the answer was to be remembered for one, and nothing waits
    // for that read.
    onSuccess: (_, { rememberForAgent }) => {
      dropQuestion(queries, requestId);
      if (rememberForAgent) void refetchAgents();
    },
    // Asks afresh instead of trusting the cache. If the question is still open, no notification is
    // sent and the mutation's own error remains for the caller to show. Otherwise the message
    // depends on whether the user had started the matter.
    onError: async (_, { data }) => {
      if (await isOpen(queries, requestId)) return;
      const isLost = data?.userInitiated
        ? "The key could not be saved. Add it in the settings, under Models."
        : "Nobody waited for this answer any more. Nothing was done.";
      notify("warning", isLost);
    },
  });
}
