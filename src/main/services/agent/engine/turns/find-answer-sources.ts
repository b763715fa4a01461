import { listCitedHandles } from "../../../../../../shared/agent/citations.ts";
import type { CitationMap } from "../../../vault-query/citations/citation-map.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";
import type { StepJournalStore } from "../../memory/journal/step-journal-store.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import { mergeCitationProjections } from "../chat/merge-citation-projections.ts";

/**
 * What the assistant had read for an answer, by its handles; nothing where nobody knows. The journal knows it of answers
 * that were once kept without their sources, since they cited one that didn't exist.
 */
export async function findAnswerSources(
  { role, executionId, content, promptProjection }: AgentMessage,
  journal: Pick<StepJournalStore, "getPromptProjections">,
): Promise<CitationMap | undefined> {
  if (promptProjection) return promptProjection.citationMap;
  const isCiting = role === "assistant" && listCitedHandles(messageContentToText(content)).length > 0;
  if (!isCiting || !executionId) return undefined;
  const shown = await journal.getPromptProjections(executionId);
  if (shown.length === 0) return undefined;
  return mergeCitationProjections(shown.map((privateMeta) => ({ privateMeta })))?.citationMap ?? {};
}
