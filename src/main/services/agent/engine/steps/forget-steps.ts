import type { ModelMessage, SystemModelMessage } from "ai";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import type { ToolCatalogIndex } from "../../tools/catalog/tool-catalog-index.ts";
import { TOOL_SEARCH_TOOL_NAME } from "../../tools/search/tool-search-tool.ts";

const NOTE: SystemModelMessage = {
  role: "system",
  content:
    "You have called more tools for the latest question than are shown: there is no room for all. Answer soon, with what you have.",
};
const NOTE_TOKENS = estimateMessageTokens(NOTE);

/**
 * Leaves out the oldest calls of tools since the latest question, until so many tokens are saved. Only those that have read
 * something: a model would repeat its changes. The last one stays, whose results follow.
 */
export function forgetSteps(
  messages: readonly ModelMessage[],
  excess: number,
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
): readonly ModelMessage[] {
  const begin = messages.findLastIndex(({ role }) => role === "user") + 1;
  const end = messages.findLastIndex(({ role }) => role === "assistant");
  const forgotten = new Set<ModelMessage>();
  let saved = -NOTE_TOKENS;
  for (let index = begin; index < end && saved < excess; ) {
    const next = messages.findIndex(({ role }, at) => at > index && role !== "tool");
    const step = messages.slice(index, next);
    if (step.every((message) => hasOnlyRead(message, catalog))) {
      for (const message of step) forgotten.add(message);
      saved += step.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
    }
    index = next;
  }
  if (forgotten.size === 0) return messages;
  const kept = messages.filter((message) => !forgotten.has(message));
  // Some providers refuse it after the first turn.
  return kept.toSpliced(
    kept.findIndex(({ role }) => role !== "system"),
    0,
    NOTE,
  );
}

function hasOnlyRead(
  { role, content }: ModelMessage,
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
): boolean {
  if (role !== "assistant" || typeof content === "string") return true;
  const calls = content.filter((part) => part.type === "tool-call");
  return calls.every(
    ({ toolName }) =>
      toolName === TOOL_SEARCH_TOOL_NAME || catalog.getByProviderName(toolName)?.sideEffectClass === "read",
  );
}
