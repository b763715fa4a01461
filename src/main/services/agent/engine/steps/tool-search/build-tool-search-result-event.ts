/*
 * Puts together the telemetry event for one search for tools, from the plan, the call, its result
 * and the actions it has loaded. Arguments and result come in as unknown values, so small readers
 * check their shape and fall back to nothing or 0 instead of throwing. The query itself is given
 * only as a digest and a number of tokens.
 */
import { isRecord } from "../../../../../../../shared/values.ts";
import type { ToolSearchResult } from "../../../events/tool-search-attributes.ts";
import { digestOf } from "../../../memory/digest.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import { tokenizeToolQuery } from "../../../tools/catalog/tokenize-tool-query.ts";
import type { ToolSearchStrategy } from "../../../tools/search/decide-tool-search-strategy.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";

interface SearchDiagnostics {
  readonly unavailableCount: number;
  readonly skippedCount: number;
  readonly mutationIntentDemotedActionIds: readonly string[];
}

/** Who has answered, and in which way. */
const MODES: Readonly<Record<ToolSearchStrategy, string>> = {
  "all-eager": "none",
  "portable-local": "portable",
  "anthropic-native-bm25": "bm25",
  "anthropic-native-regex": "regex",
  "openai-client": "client",
  "openai-hosted": "hosted",
};

/** What a search for tools came to, for the record. The words of the search stay out of it. */
export function buildToolSearchResultEvent(
  { strategy, summary, actionIdToProviderName }: ProviderToolCallPlan,
  { toolCallId, toolName, args }: StepToolCall,
  { result, durationMs, error }: StepToolResult,
  loadedActionIds: readonly string[],
  stepNumber: number,
): ToolSearchResult {
  const query = readQuery(args);
  const { mutationIntentDemotedActionIds, ...counts } = readToolSearchDiagnostics(result);
  // Ids without a provider name in the plan are dropped, so there can be fewer names than ids.
  const namesOf = (ids: readonly string[]) => ids.flatMap((id) => actionIdToProviderName.get(id) ?? []);
  const loadedToolNames = namesOf(loadedActionIds);
  return {
    stepNumber,
    strategy,
    mode: MODES[strategy],
    toolName,
    toolCallId,
    queryHash: query === undefined ? null : digestOf(query),
    queryTokenCount: query === undefined ? 0 : tokenizeToolQuery(query).length,
    selectedToolNames: loadedToolNames,
    loadedToolNames,
    demotedActionIds: mutationIntentDemotedActionIds,
    demotedToolNames: namesOf(mutationIntentDemotedActionIds),
    ...counts,
    durationMs,
    error,
    globalCount: summary.globalCount,
    agentVisibleCount: summary.agentVisibleCount,
    configFilteredCount: summary.configFilteredCount,
  };
}

/**
 * Accepts any result, also the null of a failed search, which gives counts of 0 and an empty list.
 */
export function readToolSearchDiagnostics(result: unknown): SearchDiagnostics {
  const diagnostics = isRecord(result) && isRecord(result.diagnostics) ? result.diagnostics : {};
  // The unavailable tools can come as a list or as a number. The list wins: two entries beside a
  // count of 5 give 2.
  const { unavailable, unavailableCount, skippedCount, mutationIntentDemoted: demoted } = diagnostics;
  return {
    unavailableCount: Array.isArray(unavailable) ? unavailable.length : toCount(unavailableCount),
    skippedCount: toCount(skippedCount),
    mutationIntentDemotedActionIds: Array.isArray(demoted)
      ? demoted.filter((id): id is string => typeof id === "string")
      : [],
  };
}

/**
 * A missing value, a text or -3 gives 0.
 */
function toCount(value: unknown): number {
  return typeof value === "number" ? Math.max(value, 0) : 0;
}

function readQuery(args: unknown): string | undefined {
  if (!isRecord(args)) return undefined;
  // Some calls wrap their arguments once more: { arguments: { query: "notes" } } gives "notes".
  // The inner record then decides alone.
  if (isRecord(args.arguments)) return readQuery(args.arguments);
  // The first that is neither null nor undefined is taken, so an empty query still goes before a
  // pattern.
  const query = args.query ?? args.pattern ?? args.goal;
  return typeof query === "string" ? query : undefined;
}
