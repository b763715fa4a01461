import type { ModelMessage, ToolResultPart } from "ai";
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { NOTHING_READS_ON } from "../../../../vault-query/reading/tell-part.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import type { FindReadsOn } from "./shorten-tool-results.ts";

/** The tool that has answered can read on if it gives less at a time. One that has changed something isn't called again. */
export function readOnByLess(
  catalog: Pick<ToolCatalogIndex, "getByProviderName">,
  messages: readonly ModelMessage[],
): FindReadsOn {
  return (answer, beginning) => {
    const tool = catalog.getByProviderName(answer.toolName);
    if (tool?.sideEffectClass !== "read") return NOTHING_READS_ON;
    const { actionId, findRest, parameters } = tool;
    if (findRest) return { tool: actionId, input: findRest(beginning, findInput(messages, answer)) };
    return parameters.some(({ name }) => name === "limit")
      ? { tool: actionId, input: "a smaller limit" }
      : NOTHING_READS_ON;
  };
}

/** What the model has asked for. */
function findInput(messages: readonly ModelMessage[], { toolCallId }: ToolResultPart): PlainRecord {
  for (const { role, content } of messages) {
    if (role !== "assistant" || typeof content === "string") continue;
    const call = content.find((part) => part.type === "tool-call" && part.toolCallId === toolCallId);
    if (call?.type === "tool-call" && isRecord(call.input)) return call.input;
  }
  return {};
}
