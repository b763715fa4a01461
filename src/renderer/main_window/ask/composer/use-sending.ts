/*
 * Wraps sendDraft in a submission and does what has to follow a successful send: clear the draft,
 * keep a copy while the message waits, and open a new conversation.
 */
import type { AgentThreadSummary } from "../../../../../shared/agent/agent-threads.ts";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { useIsShown } from "../../primitives/use-is-shown.ts";
import { useSubmission } from "../../primitives/use-submission.ts";
import { goTo } from "../../routing/route.ts";
import { type Draft, draftKey, takeSent } from "./draft.ts";
import { sendDraft } from "./send-draft.ts";
import { keepWhileWaiting } from "./waiting-drafts.ts";

interface Sender {
  readonly thread: AgentThreadSummary | undefined;
  readonly vaultId: string;
  readonly model: AvailableCatalogModel | undefined;
  readonly agentId: string | undefined;
}

/** Sends the draft, which stays until the main part has it. A conversation that it begins is opened. */
export function useSending(draft: Draft, { thread, vaultId, model, agentId }: Sender) {
  const isShown = useIsShown();
  return useSubmission(async () => {
    // The assertion needs callers to submit only once a model is known.
    const result = await sendDraft({ draft, thread, vaultId, agentId, model: model! });
    // Without a result the user declined, so the draft stays as it is.
    if (!result) return;
    const key = draftKey(vaultId, thread?.id);
    takeSent(key, draft);
    // Only a message without a thread gets begunAt, which lets takeBack restore the draft where it
    // was written.
    keepWhileWaiting(result.executionId, { draft, ...(!thread && { begunAt: key }) });
    if (!thread && isShown.current) goTo(`/ask/${result.threadId}`);
  }, draft);
}
