/*
 * Shapes a stored message for the window, with the parts of its run and those sources that its
 * text names.
 */
import type { HistoryMessage } from "../../../../../../shared/agent/agent-threads.ts";
import type { TurnPart } from "../../../../../../shared/agent/turn-parts.ts";
import type { CitationMap } from "../../../vault-query/citations/citation-map.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import { toMilliseconds } from "./to-milliseconds.ts";

export function toHistoryMessage(
  { id, threadId, role, content, createdAt, executionId = "", attachments, ir }: AgentMessage,
  partsOfAnswers: ReadonlyMap<string, TurnPart[]>,
  sources: CitationMap | undefined,
): HistoryMessage {
  // The question carries the execution id of its answer, so without the check of the role it would
  // show the parts of the answer too.
  const parts = role === "assistant" && partsOfAnswers.get(executionId);
  return {
    id,
    threadId,
    role,
    type: "text",
    content,
    timestamp: toMilliseconds(createdAt),
    ...(executionId && { executionId }),
    ...(attachments && { attachments }),
    ...(ir && { ir }),
    ...(parts && { parts }),
    ...(sources && { sources: listCitedBlocks(sources, content) }),
  };
}

/** A run may have read many more. Those cited together, as in "[S1, S2]", count as well. */
function listCitedBlocks(sources: CitationMap, content: unknown): HistoryMessage["sources"] {
  // Compares whole words: "[S1, S2]" gives S1 and S2, and a source S12 isn't taken for S1. Content
  // is put into JSON first, as it needn't be a string. If that gives undefined, or no word is
  // found, the set is empty and no source is listed.
  const written = new Set(JSON.stringify(content)?.match(/\w+/g));
  const cited = Object.entries(sources).filter(([handle]) => written.has(handle));
  return Object.fromEntries(
    cited.map(([handle, { blockId, documentId, title }]) => [
      handle,
      { blockId, ...(documentId && { documentId }), ...(title !== undefined && { title }) },
    ]),
  );
}
