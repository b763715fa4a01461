/*
 * Builds the config and starting state for one agent run in a test, with fixed ids and an event
 * bus that only collects events in an array. Actions go into the registry first, the run's tools
 * are prepared from it, and config and state both draw on those tools. After the run, a test reads
 * the collected events through the returned helpers.
 */
import type { BusEvent } from "../../../../../core/event-bus/bus-event.ts";
import { agentContext } from "../../../../../database/testing/test-contexts.ts";
import type { ActionDefinition } from "../../../../action-registry/action-definition.ts";
import { ActionRegistry } from "../../../../action-registry/action-registry.ts";
import { testAction } from "../../../../action-registry/testing/test-action.ts";
import { DEFAULT_RUN_BUDGET } from "../../../budgets/budget-config.ts";
import { DailySpendTracker } from "../../../budgets/daily-spend-tracker.ts";
import { KestruneBusIntegration } from "../../../events/kestrune-bus-integration.ts";
import type { ProviderManager } from "../../../providers/provider-manager.ts";
import { prepareRunTools } from "../../../tools/prepare-run-tools.ts";
import { ModelExpenses } from "../../../usage/model-expenses.ts";
import type { RunConfig } from "../run-config.ts";
import type { RunState } from "../run-result.ts";

export const VAULT = "vault-1a";

const AGENT = { config: { toolIds: [], searchableToolIds: [] }, tools: {}, searchableTools: {} };
const REFS = {
  runMode: "live",
  agentVersion: "1",
  promptVersion: "1",
  toolsetVersion: "1",
  releaseSha: "dev",
};

/**
 * Only providers is required. Fields in config replace the prepared ones of the same name, while
 * actions are added to the registry, whether it was passed in or newly made.
 */
export interface RunSetting {
  readonly providers: ProviderManager;
  readonly provider?: string;
  readonly modelId?: string;
  readonly registry?: ActionRegistry;
  readonly actions?: readonly Partial<ActionDefinition>[];
  readonly config?: Partial<RunConfig>;
  readonly question?: string;
}

/** All that one run of a stand-in for a real model works with. */
export async function prepareRun(setting: RunSetting) {
  const {
    providers,
    provider = "google",
    modelId = "gemini-3-pro",
    actions = [],
    question = "Hello",
  } = setting;
  // A registry that is passed in gets changed: the actions registered below stay in it for whoever
  // else holds it.
  const registry = setting.registry ?? new ActionRegistry();
  // Read ahead of the config because the context window is derived from it. The default of 100,000
  // gives a window of about 133,333, and an inputBudget of 75,000 gives exactly 100,000.
  const { inputBudget = 100_000 } = setting.config ?? {};
  for (const action of actions) registry.register(testAction(action));
  const context = agentContext("trusted", VAULT);
  const runId = "run-1";
  const tools = await prepareRunTools(registry, {
    agent: AGENT,
    context,
    runExecutionId: runId,
    provider,
    modelId,
    openaiResponsesModelActive: true,
  });
  const events: BusEvent[] = [];
  const telemetry = new KestruneBusIntegration({
    eventBus: { publish: (event: BusEvent) => void events.push(event) },
    executionId: runId,
    runId,
    agentId: context.actorId,
    refs: REFS,
    toolResultsPublishedByBridge: true,
  });
  // The overrides are spread last and so win, but they reach this object alone. Telemetry keeps
  // the run id set above, and the state below takes its resolved tools from the tools prepared
  // here, even if config brings others.
  const config: RunConfig = {
    runId,
    agentId: context.actorId,
    threadId: "thread-1",
    vaultId: VAULT,
    telemetry,
    tools,
    baseSystemPrompt: "You help.",
    budgetConfig: DEFAULT_RUN_BUDGET,
    inputBudget,
    contextWindow: (inputBudget * 4) / 3,
    model: providers.getProvider(modelId),
    modelInfo: providers.getModelInfo(modelId),
    expenses: new ModelExpenses({ recordUsage: async () => {} }, new DailySpendTracker()),
    ...setting.config,
  };
  const state: RunState = {
    resolvedTools: tools.resolvedTools,
    startedAt: Date.now(),
    currentStep: 0,
    accumulatedCost: 0,
    toolCallCount: 0,
    consecutiveToolErrors: 0,
    repeatedToolCallCount: 0,
    approvalEscalationCount: 0,
    writeActionCount: 0,
    assembledSystem: "",
    accumulatedUsage: { promptTokens: 0, completionTokens: 0, totalTokens: 0 },
    messages: [{ role: "user", content: question }],
  };
  // Filters the live array at the time of the call, in order of publication, so it has to be
  // called after the run to see all of its events.
  const dataOf = (type: string) =>
    events.filter((event) => event.type === type).map(({ data }) => data as Record<string, unknown>);
  return { registry, context, config, state, events, dataOf, types: () => events.map(({ type }) => type) };
}
