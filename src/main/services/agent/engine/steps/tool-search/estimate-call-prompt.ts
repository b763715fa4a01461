/*
 * Estimates the size of a prompt before it is sent, as the sum of system text, messages and the
 * tools that the model sees. The tools are also given on their own. Each tool is measured by a
 * JSON text of its name, description and schema.
 */
import type { ModelMessage, ToolSet } from "ai";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { estimateMessageTokens } from "../../../memory/context/tool-results/estimate-message-tokens.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";

export interface CallPrompt {
  readonly system: string;
  readonly messages: readonly ModelMessage[];
}

export interface CallPromptEstimate {
  /** Of all that the model reads. */
  readonly contextPromptTokenEstimate: number;
  /**
   * Already part of the estimate above, so the two must not be added up.
   */
  readonly visibleToolCatalogTokenEstimate: number;
}

export type VisibleTools = Pick<ProviderToolCallPlan, "modelTools" | "deferredCatalog">;

/** How many tokens a call's prompt will probably have. */
export function estimateCallPrompt({ system, messages }: CallPrompt, plan: VisibleTools): CallPromptEstimate {
  const visibleToolCatalogTokenEstimate = estimateToolTokens(plan);
  const said = messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
  return {
    contextPromptTokenEstimate: estimateTokens(system) + said + visibleToolCatalogTokenEstimate,
    visibleToolCatalogTokenEstimate,
  };
}

/** Tools that a provider keeps back until they are searched for take no room. */
function estimateToolTokens({ modelTools, deferredCatalog }: VisibleTools): number {
  // Deferred tools can be among the modelTools too, and are told apart by their provider names.
  const deferred = new Set(deferredCatalog.map(({ providerName }) => providerName));
  return Object.entries(modelTools)
    .filter(([name]) => !deferred.has(name))
    .reduce((sum, [name, tool]) => sum + estimateTokens(describe(name, tool)), 0);
}

function describe(name: string, { description, inputSchema }: ToolSet[string]): string {
  // A schema that doesn't carry its JSON form counts as an empty one, so only name and description
  // weigh for such a tool.
  const schema = inputSchema && "jsonSchema" in inputSchema ? inputSchema.jsonSchema : {};
  return JSON.stringify([name, description, schema]);
}
