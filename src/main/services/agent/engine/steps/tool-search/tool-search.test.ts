/*
 * Runs tool search against a real registry and real compiled plans rather than stubs. One helper
 * registers the tools, and a second sends a single call through the search and builds the event
 * from its outcome, so both are checked together. The last group measures prompts of known tool
 * counts and derives its budgets from them, which keeps fixed token numbers out of the tests.
 */
import { describe, expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { agentContext } from "../../../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../../../action-registry/action-registry.ts";
import { testAction } from "../../../../action-registry/testing/test-action.ts";
import { prepareRunTools, type RunToolsRequest } from "../../../tools/prepare-run-tools.ts";
import type { ToolSearchStrategy } from "../../../tools/search/decide-tool-search-strategy.ts";
import { TOOL_SEARCH_TOOL_NAME as SEARCH } from "../../../tools/search/tool-search-tool.ts";
import { buildToolDiscoveryPromptBlock } from "./build-tool-discovery-prompt-block.ts";
import { buildToolSearchResultEvent } from "./build-tool-search-result-event.ts";
import { estimateCallPrompt } from "./estimate-call-prompt.ts";
import { executeProviderMetaTool } from "./execute-provider-meta-tool.ts";
import { fitToolPlanToInputBudget } from "./fit-tool-plan-to-input-budget.ts";

// Set while the module loads, before any test runs, so that log entries below the error level stay
// out of the output.
OTelLoggerFactory.setLogLevel("error");

/** Forty weather stations, of which the model sees twenty. */
async function prepareTools(toolSearch: RunToolsRequest["toolSearch"] = {}) {
  const registry = new ActionRegistry();
  // Counts from 10 to 49, which makes forty ids with two digits each.
  for (let number = 10; number < 50; number += 1) {
    registry.register(testAction({ id: `weather.station${number}`, description: `Reads station ${number}` }));
  }
  return prepareRunTools(registry, {
    agent: { config: { toolIds: [], searchableToolIds: [] }, tools: {}, searchableTools: {} },
    context: agentContext("trusted", "vault-1a"),
    provider: "google",
    modelId: "gemini-3-pro",
    toolSearch,
  });
}

/**
 * Overwrites the strategy of a compiled plan, so that the same forty tools can go through each
 * kind of search whatever provider they were prepared for. The configured limit of 3 is the
 * ceiling that the cases below run into.
 */
async function search(strategy: ToolSearchStrategy, args: unknown, toolName = SEARCH) {
  const tools = await prepareTools({ localSearchLimit: 3 });
  const plan = { ...tools.compilePlan(), strategy };
  const call = { toolCallId: "call-1", toolName, args };
  const { toolResult, loadedActionIds } = executeProviderMetaTool(plan, call);
  return {
    ...toolResult,
    loadedActionIds,
    event: buildToolSearchResultEvent(plan, call, toolResult, loadedActionIds, 2),
  };
}

describe("A search for tools", () => {
  // The limit of 50 is cut to the configured 3, the limit of 2 is kept, and null counts as no
  // limit given. The ids are lower-case, so the pattern in capitals also shows that case is
  // ignored.
  it.each<[ToolSearchStrategy, object, number]>([
    ["portable-local", { query: "weather station" }, 3],
    ["portable-local", { query: "weather station", limit: 50 }, 3],
    ["portable-local", { query: "weather station", limit: 2 }, 2],
    ["portable-local", { query: "weather station", limit: null }, 3],
    ["anthropic-native-bm25", { query: "weather station" }, 3],
    ["anthropic-native-regex", { pattern: "STATION[0-9]+" }, 3],
    ["openai-client", { goal: "weather station" }, 3],
    ["openai-client", { arguments: { query: "weather station", limit: 1 } }, 1],
    ["openai-hosted", {}, 0],
  ])("loads no more than it may: %s with %j", async (strategy, args, count) => {
    const { error, loadedActionIds, event } = await search(strategy, args);
    expect(error).toBeNull();
    expect(loadedActionIds).toHaveLength(count);
    expect(event.loadedToolNames).toHaveLength(count);
    expect(event).toMatchObject({ stepNumber: 2, strategy, error: null });
    // The event must not repeat what the model searched for. The ids have a dot between the two
    // words and the descriptions lack the first one, so this text could only come from the
    // arguments.
    expect(JSON.stringify(event)).not.toContain("weather station");
  });

  // The fourth column is the tool's name. Where it is left out, the undefined value makes `search`
  // use its default.
  it.each<[ToolSearchStrategy, unknown, string, string?]>([
    ["portable-local", {}, "Invalid arguments for tool_search: query"],
    ["portable-local", "no JSON", "Invalid arguments for tool_search"],
    ["anthropic-native-regex", { pattern: "(" }, "Tool search regex is invalid"],
    ["openai-client", { goal: "" }, "Invalid arguments for tool_search: goal"],
    ["portable-local", {}, "Unsupported provider meta-tool: tool_guess", "tool_guess"],
  ])("says what is wrong with it: %s with %j", async (strategy, args, message, toolName) => {
    const { error, result, loadedActionIds } = await search(strategy, args, toolName);
    expect(error).toContain(message);
    // A failed search has a null result and loads nothing, whichever check refused it.
    expect({ result, loadedActionIds }).toEqual({ result: null, loadedActionIds: [] });
  });
});

it("The model is told of tools that it doesn't see", async () => {
  const tools = await prepareTools();
  const plan = tools.compilePlan();
  // Twenty of the forty tools are deferred. The `s` flag lets the dot cross line breaks, so the
  // block is matched from its leading blank line to its closing tag.
  expect(buildToolDiscoveryPromptBlock(plan)).toMatch(
    /^\n\n<tool_discovery>\nThere are 20 .*<\/tool_discovery>$/s,
  );
  expect(buildToolDiscoveryPromptBlock({ ...plan, deferredCatalog: [] })).toBe("");
});

describe("Tools make room for a long conversation", () => {
  const messages = [{ role: "user", content: "Hello" }] as const;
  // Hands the test the measured sizes with twenty tools and with none, so that each budget is
  // stated relative to them.
  const shrink = async (inputBudgetOf: (full: number, empty: number) => number, eagerToolCount = 20) => {
    const tools = await prepareTools({ eagerToolCount });
    const estimate = (count: number) =>
      estimateCallPrompt({ system: "", messages }, tools.compilePlan({ eagerToolCount: count }))
        .contextPromptTokenEstimate;
    return fitToolPlanToInputBudget({
      initialToolPlan: tools.compilePlan(),
      messages,
      // Has to equal the empty system text used in the estimates above; otherwise the budgets
      // would be off by its tokens.
      baseSystemForCall: () => "",
      compileToolPlan: (overrides) => tools.compilePlan(overrides),
      inputBudget: inputBudgetOf(estimate(20), estimate(0)),
    });
  };

  it("one by one, until it fits", async () => {
    // One token too few for twenty tools. The fitting starts at min(20, 20 - 1) = 19, which
    // already fits, and so 40 - 19 = 21 are deferred.
    const fitted = await shrink((full) => full - 1);
    expect(fitted?.toolPlan.summary).toMatchObject({ eagerCount: 19, deferredCount: 21 });
    // The budget equals the size without tools, and an exact fit is accepted, so the countdown
    // ends at 0 and not at undefined.
    expect((await shrink((_full, empty) => empty))?.toolPlan.summary.eagerCount).toBe(0);
  });

  it("but not where that doesn't help", async () => {
    expect(await shrink((_full, empty) => empty - 1)).toBeUndefined();
    // With no eager tools the countdown would start at min(0, 0 - 1) = -1, so no plan is even
    // tried.
    expect(await shrink(() => 0, 0)).toBeUndefined();
  });
});
