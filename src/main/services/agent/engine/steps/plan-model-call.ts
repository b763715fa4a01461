import type { ModelMessage } from "ai";
import { getLargestPrompt } from "../../budgets/largest-prompt.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { readOnByLess } from "../../memory/context/tool-results/read-on-by-less.ts";
import {
  type FindReadsOn,
  shortenToolResults,
} from "../../memory/context/tool-results/shorten-tool-results.ts";
import { trimToolResultsToBudget } from "../../memory/context/tool-results/trim-tool-results.ts";
import type { ToolPlanLimits } from "../../tools/run-tools.ts";
import type { ProviderToolCallPlan } from "../../tools/search/provider-tool-call-plan.ts";
import { buildAppStatePromptBlock } from "./build-app-state-prompt-block.ts";
import { compileToolPlan } from "./compile-tool-plan.ts";
import { forgetSteps } from "./forget-steps.ts";
import { forgetTurns } from "./forget-turns.ts";
import type { RunConfig } from "./run-config.ts";
import { shortenCalls } from "./shorten-calls.ts";
import { buildToolDiscoveryPromptBlock } from "./tool-search/build-tool-discovery-prompt-block.ts";
import { type CallPromptEstimate, estimateCallPrompt } from "./tool-search/estimate-call-prompt.ts";
import { fitToolPlanToInputBudget } from "./tool-search/fit-tool-plan-to-input-budget.ts";

export interface PlannedCall {
  readonly toolPlan: ProviderToolCallPlan;
  readonly system: string;
  readonly messages: readonly ModelMessage[];
  readonly estimate: CallPromptEstimate;
}

type PlanningConfig = Pick<
  RunConfig,
  "baseSystemPrompt" | "readAppState" | "tools" | "modelInfo" | "inputBudget" | "contextWindow"
>;

type Planning = (limits: ToolPlanLimits, messages: readonly ModelMessage[]) => PlannedCall;

/** What the latest results of tools have of all that the model can take in, whatever else there is to read. */
const LEAST_SHARE_OF_RESULTS = 1 / 4;
/** What they have of that at least beside the tools that the model has just found. */
const LEAST_SHARE_BESIDE_TOOLS = 1 / 2;
/** What a shortened result takes beside its text. */
const FRAME_TOKENS = 50;
/** Characters are no exact measure of tokens. */
const SPARE_SHARE = 0.1;

/** What the model is to read next. Where that is too much, tools make room first. */
export function planModelCall(config: PlanningConfig, messages: readonly ModelMessage[]): PlannedCall {
  const { baseSystemPrompt, inputBudget } = config;
  const appState = buildAppStatePromptBlock({ appState: config.readAppState?.() });
  const baseSystemForCall = (plan: ProviderToolCallPlan) =>
    [baseSystemPrompt, appState, buildToolDiscoveryPromptBlock(plan)].filter(Boolean).join("\n");
  const plan: Planning = (limits, said) => {
    const toolPlan = compileToolPlan(config, limits);
    const system = baseSystemForCall(toolPlan);
    const estimate = estimateCallPrompt({ system, messages: said }, toolPlan);
    return { toolPlan, system, messages: said, estimate };
  };
  const initial = plan({}, messages);
  if (initial.estimate.contextPromptTokenEstimate <= inputBudget) return initial;
  const fitted = fitToolPlanToInputBudget({
    initialToolPlan: initial.toolPlan,
    compileToolPlan: (limits) => compileToolPlan(config, limits),
    baseSystemForCall,
    messages,
    inputBudget,
  });
  if (!fitted) return makeRoomForResults(config, plan, messages);
  const { toolPlan, ...estimate } = fitted;
  return { toolPlan, system: baseSystemForCall(toolPlan), messages, estimate };
}

/**
 * What the model has just asked for, it gets to read, at least in part, and the tools that it has just found, it can call.
 * Older results give way to that, then what was said before the question, and tools that it has found earlier. What it has
 * read for the same answer stays in sight as long as there is room for half of that, or it would look for the same again.
 */
function makeRoomForResults(
  { inputBudget, contextWindow, tools }: PlanningConfig,
  plan: Planning,
  messages: readonly ModelMessage[],
): PlannedCall {
  const findReadsOn = readOnByLess(tools.catalog, messages);
  const latestAt = messages.findLastIndex(({ role }) => role !== "tool") + 1;
  const latest = messages.slice(latestAt);
  const wanted = latest.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
  const least = Math.min(wanted, Math.ceil(contextWindow * LEAST_SHARE_OF_RESULTS));
  const roomBeside = ({ estimate }: PlannedCall) => inputBudget - estimate.contextPromptTokenEstimate;

  let limits: ToolPlanLimits = { eagerToolCount: 0 };
  let beside = plan(limits, messages.slice(0, latestAt));
  const missing = () => least - roomBeside(beside);
  beside = plan(limits, trimOlderResults(beside.messages, wanted - roomBeside(beside), findReadsOn));
  // Beside a very long question, results take a part of the answer's room, but never all of it.
  const mostBeside = () => roomBeside(beside) + (contextWindow - inputBudget) / 2;
  // Until there are any, what was said before may take it: a small model would else know little of that.
  const excessOfTurns = latest.length > 0 ? missing() : -mostBeside();
  if (excessOfTurns > 0) beside = plan(limits, forgetTurns(beside.messages, excessOfTurns));
  let loadedToolCount = beside.toolPlan.loadedCatalog.length;
  const dropTools = (fewest: number, isNeeded: () => boolean) => {
    while (loadedToolCount > fewest && isNeeded()) {
      loadedToolCount -= 1;
      limits = { ...limits, loadedToolCount };
      beside = plan(limits, beside.messages);
    }
  };
  dropTools(tools.latestCount, () => missing() > 0);
  const missingAtMost = () => least * LEAST_SHARE_BESIDE_TOOLS - mostBeside();
  if (missingAtMost() > 0) {
    beside = plan(limits, forgetSteps(beside.messages, missingAtMost(), tools.catalog));
  }
  dropTools(1, () => missingAtMost() > 0);
  if (missingAtMost() > 0) beside = plan(limits, shortenCalls(beside.messages, missingAtMost()));
  dropTools(0, () => mostBeside() < 0);
  const room = roomBeside(beside);
  const most = mostBeside();
  const kept = room < wanted ? Math.max(room * (1 - SPARE_SHARE), Math.min(least, most), 0) : wanted;
  const show = (tokens: number) =>
    plan(limits, [...beside.messages, ...shortenToolResults(latest, tokens, findReadsOn)]);
  const shown = show(kept);
  // Whatever tells that a result goes on comes on top of it.
  const excess = shown.estimate.contextPromptTokenEstimate - getLargestPrompt({ contextWindow });
  return excess > 0 ? show(Math.max((kept - excess) * (1 - SPARE_SHARE), 0)) : shown;
}

/** The oldest go first. Of the last one that has to go, the beginning stays where there is room for it. */
function trimOlderResults(
  messages: readonly ModelMessage[],
  excess: number,
  findReadsOn: FindReadsOn,
): readonly ModelMessage[] {
  if (excess <= 0) return messages;
  const budget = Math.max(trimToolResultsToBudget(messages, 0).tokenEstimate - excess, 1);
  const { messages: trimmed, tokenEstimate } = trimToolResultsToBudget(messages, budget);
  const lastAt = messages.findLastIndex((message, index) => message !== trimmed[index]);
  const last = messages[lastAt];
  if (!last) return trimmed;
  const frames = last.content.length * FRAME_TOKENS;
  const room = budget - tokenEstimate - frames;
  return room > frames
    ? trimmed.toSpliced(lastAt, 1, ...shortenToolResults([last], room, findReadsOn))
    : trimmed;
}
