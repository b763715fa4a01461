import type { HistoryMessage } from "../../../../../../shared/agent/agent-threads.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import type { CitationSidecar } from "../../../vault-query/citations/citation-sidecar.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

export function toHistoryMessage(
  { id, threadId, role, content, createdAt, executionId = "", attachments, ...sidecars }: AgentMessage,
  partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
): HistoryMessage {
  const { ir, promptProjection } = sidecars;
  const parts = role === "assistant" && partsOfAnswers.get(executionId);
  return {
    ...{ id, threadId, role, type: "text", content, timestamp: toMilliseconds(createdAt) },
    ...(executionId && { executionId }),
    ...(attachments && { attachments }),
    ...(ir && { ir }),
    ...(parts && { parts }),
    ...(promptProjection && { sources: listCitedBlocks(promptProjection, content) }),
  };
}

/** A run may have read many more. Those cited together, as in "[S1, S2]", count as well. */
function listCitedBlocks({ citationMap }: CitationSidecar, content: unknown): HistoryMessage["sources"] {
  const written = new Set(JSON.stringify(content)?.match(/\w+/g));
  const cited = Object.entries(citationMap).filter(([handle]) => written.has(handle));
  return Object.fromEntries(
    cited.map(([handle, { blockId, title }]) => [handle, { blockId, ...(title !== undefined && { title }) }]),
  );
}
