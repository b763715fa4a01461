/*
 * Builds the part of the prompt that points the model to the tool search. It depends on the plan
 * alone: the search tool has to be among the meta tools, and at least one tool has to be deferred.
 */
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";
import { TOOL_SEARCH_TOOL_NAME as SEARCH } from "../../../tools/search/tool-search-tool.ts";

/** Tells the model that there are more tools than it sees. Empty where it sees them all. */
export function buildToolDiscoveryPromptBlock({
  metaToolNames,
  deferredCatalog,
}: Pick<ProviderToolCallPlan, "metaToolNames" | "deferredCatalog">): string {
  // Without the search tool the model couldn't follow the advice, and without deferred tools it
  // would search for nothing.
  if (!metaToolNames.includes(SEARCH) || deferredCatalog.length === 0) return "";
  // The two empty strings become two line breaks, which set the block off from text before it.
  return [
    "",
    "",
    "<tool_discovery>",
    `There are ${deferredCatalog.length} deferred Kestrune tools that are not listed as directly available in this step.`,
    `- When the user asks for an app, vault, datastore, project, import, export, system or other Kestrune capability that the visible tools do not cover, call ${SEARCH} with a concise, goal-oriented query before you answer.`,
    `- Never answer that no suitable tool is available until ${SEARCH} has returned no relevant matches.`,
    `- When ${SEARCH} loads a relevant tool, use that tool on the next step.`,
    `- Do not use ${SEARCH} to search vault block content when a visible vault search tool already covers the request.`,
    "</tool_discovery>",
  ].join("\n");
}
