/*
 * Turns the tool calls proposed in one step into results, in the order in which they were
 * proposed. Tool searches are settled first, either from the provider's own answer or by a search
 * here, and the remaining calls then go together to a StepToolCaller. Both groups meet in a map
 * keyed by call id, from which the final list is read.
 */
import { isRecord } from "../../../../../../../shared/values.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import type { RunTools } from "../../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";
import type { RunConfig } from "../run-config.ts";
import { buildToolSearchResultEvent } from "../tool-search/build-tool-search-result-event.ts";
import { executeProviderMetaTool, type MetaToolAnswer } from "../tool-search/execute-provider-meta-tool.ts";
import { StepToolCaller, type StepToolSetting } from "./step-tool-caller.ts";

/**
 * The catalog is left out because it is taken from tools, so the two cannot disagree.
 */
export interface ProposedCalls extends Omit<StepToolSetting, "catalog" | "telemetry"> {
  readonly calls: readonly StepToolCall[];
  readonly toolPlan: ProviderToolCallPlan;
  readonly tools: RunTools;
  readonly telemetry: RunConfig["telemetry"];
  /** What the provider has answered itself. */
  readonly providerResults: ReadonlyMap<string, unknown>;
}

/** Searches for tools are answered at once, and what they find is there from the next step on. */
export async function answerProposedCalls(proposed: ProposedCalls): Promise<StepToolResult[]> {
  const { calls, toolPlan, tools, telemetry, providerResults, stepNumber } = proposed;
  // An answer from the provider settles the matter whatever the tool is called. Testing with has
  // rather than the value means that even an undefined answer keeps the call from being carried
  // out here.
  const isMeta = ({ toolCallId, toolName }: StepToolCall) =>
    providerResults.has(toolCallId) || toolPlan.metaToolNames.includes(toolName);
  const found = new Map<string, StepToolResult>();
  for (const call of calls.filter(isMeta)) {
    const { toolResult, loadedActionIds } = providerResults.has(call.toolCallId)
      ? describeProviderAnswer(call, providerResults.get(call.toolCallId), toolPlan)
      : searchHere(call, toolPlan, tools);
    found.set(call.toolCallId, toolResult);
    telemetry?.publishToolSearchResult(
      buildToolSearchResultEvent(toolPlan, call, toolResult, loadedActionIds, stepNumber),
    );
  }
  // Notes the names of all calls, searches included, before the other calls are carried out.
  tools.noteCalls(calls.map(({ toolName }) => toolName));
  const caller = new StepToolCaller({ ...proposed, catalog: tools.catalog });
  const called = await caller.callAll(calls.filter((call) => !isMeta(call)));
  const results = new Map([...found, ...called.map((result) => [result.toolCallId, result] as const)]);
  // The set keeps the first place of each id, so a repeated id yields one result, and an id
  // without a result is dropped. For calls b, a with a as the search, the map holds a before b,
  // yet the list comes out as b, a.
  const ids = new Set(calls.map(({ toolCallId }) => toolCallId));
  return [...ids].flatMap((toolCallId) => results.get(toolCallId) ?? []);
}

function searchHere(call: StepToolCall, toolPlan: ProviderToolCallPlan, tools: RunTools): MetaToolAnswer {
  const answer = executeProviderMetaTool(toolPlan, call);
  tools.load(answer.loadedActionIds);
  return answer;
}

/** What a provider has found it brings before its model itself. */
function describeProviderAnswer(
  { toolCallId, toolName }: StepToolCall,
  result: unknown,
  { providerNameToActionId }: ProviderToolCallPlan,
): MetaToolAnswer {
  // Anything but an array counts as finding nothing, though the answer itself is still passed on
  // unchanged in the tool result.
  const references: readonly unknown[] = Array.isArray(result) ? result : [];
  // Entries that are no record, lack a string toolName or name a tool unknown to the plan are
  // skipped. If only "x" maps to "a1", then [{ toolName: "x" }, { toolName: "y" }, 7] gives
  // ["a1"].
  const loadedActionIds = references.flatMap((reference) => {
    const name = isRecord(reference) ? reference.toolName : undefined;
    return (typeof name === "string" && providerNameToActionId.get(name)) || [];
  });
  return { toolResult: { toolCallId, toolName, result, durationMs: 0, error: null }, loadedActionIds };
}
