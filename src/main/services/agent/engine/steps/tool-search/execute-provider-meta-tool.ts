/*
 * Answers a model's tool-search call with the tools that were found and the action ids behind
 * them. The entry point times one search; the search picks a routine by the plan's strategy, and
 * that routine checks the arguments, runs a matcher over the catalog and shapes the result for its
 * kind of model. Foreseen failures travel back as a value with an `error` key instead of an
 * exception, so every one of them ends up in the tool result. No state is kept between calls: the
 * loaded ids are only handed back to the caller.
 */
import { z } from "zod";
import { isRecord } from "../../../../../../../shared/values.ts";
import type { StepToolCall, StepToolResult } from "../../../memory/journal/agent-step.ts";
import { executeClientToolSearch } from "../../../tools/catalog/execute-client-tool-search.ts";
import { findToolsByPattern } from "../../../tools/catalog/find-tools-by-pattern.ts";
import { rankToolCatalog, type ToolSearchResult } from "../../../tools/catalog/rank-tool-catalog.ts";
import type { ToolCatalogIndex } from "../../../tools/catalog/tool-catalog-index.ts";
import type { ProviderToolCallPlan } from "../../../tools/search/provider-tool-call-plan.ts";
import { TOOL_SEARCH_TOOL_NAME } from "../../../tools/search/tool-search-tool.ts";

export interface MetaToolAnswer {
  readonly toolResult: StepToolResult;
  /** The model sees these from its next call on. */
  readonly loadedActionIds: readonly string[];
}

/**
 * Narrows `catalog` to one that is present, so the routines below need no check of their own. Only
 * `search` builds it, after its guard.
 */
interface SearchablePlan extends ProviderToolCallPlan {
  readonly catalog: ToolCatalogIndex;
}

/**
 * The two shapes are told apart by whether the key `error` exists, so a success must not carry
 * that key beside `result`.
 */
type Found =
  { readonly result: unknown; readonly loadedActionIds: readonly string[] } | { readonly error: string };

/**
 * Trimming comes before the length check, so a text of blanks alone becomes empty and is refused.
 * The matchers that receive the parsed data get the trimmed text.
 */
const text = z.string().trim().min(1);
// Some models write every field, with null for none.
const limit = z.number().min(0).nullish();
const WordsSchema = z.object({ query: text, limit });
const PatternSchema = z.object({ pattern: text, limit });
const GoalSchema = z.object({ goal: text, limit });

/** Answers a model that searches for tools. Whatever is wrong with its search is an answer too. */
export function executeProviderMetaTool(plan: ProviderToolCallPlan, call: StepToolCall): MetaToolAnswer {
  const startedAt = Date.now();
  const found = search(plan, call);
  const { toolCallId, toolName } = call;
  // The wall clock can be set back during a search, which would give a negative duration; the
  // lower bound keeps it at 0.
  const durationMs = Math.max(Date.now() - startedAt, 0);
  const described = { toolCallId, toolName, durationMs };
  if ("error" in found) {
    return { toolResult: { ...described, result: null, error: found.error }, loadedActionIds: [] };
  }
  const { result, loadedActionIds } = found;
  return { toolResult: { ...described, result, error: null }, loadedActionIds };
}

function search(plan: ProviderToolCallPlan, { toolName, args }: StepToolCall): Found {
  if (toolName !== TOOL_SEARCH_TOOL_NAME) return { error: `Unsupported provider meta-tool: ${toolName}` };
  const { catalog, strategy } = plan;
  if (!catalog) return { error: "Tool catalog unavailable for tool search" };
  const searchable = { ...plan, catalog };
  switch (strategy) {
    case "anthropic-native-bm25":
      return searchToolsBm25(searchable, args);
    case "anthropic-native-regex":
      return searchToolsRegex(searchable, args);
    case "openai-client":
      return searchToolsOpenAIClient(searchable, args);
    case "openai-hosted":
      // The arguments aren't checked here, so even `{}` succeeds. No local matcher runs and
      // nothing is reported as loaded.
      return { result: { strategy, execution: "hosted", loadedTools: [] }, loadedActionIds: [] };
    // Every strategy not named above is searched locally, "portable-local" among them.
    default:
      return searchToolsHere(searchable, args);
  }
}

function searchToolsHere(plan: SearchablePlan, args: unknown): Found {
  const { data, error } = WordsSchema.safeParse(args);
  if (error) return explain(error);
  const { matches, diagnostics } = rank(plan, data);
  // The demoted tools are a subset of the skipped ones, so they count in both `skippedCount` and
  // `mutationIntentDemotedCount`.
  const demoted = diagnostics.skipped.filter(({ reason }) => reason === "mutation-intent-mismatch");
  const result = {
    strategy: plan.strategy,
    queryTokenCount: diagnostics.queryTokens.length,
    loadedTools: matches.map(({ providerName, actionId, score, reasons }) => {
      // A match without a catalog entry still gets a full record: its name falls back to the
      // provider name, and the other two fields to empty strings.
      const {
        name = providerName,
        description = "",
        domain = "",
      } = plan.catalog.getByActionId(actionId) ?? {};
      return { toolName: providerName, actionId, name, description, domain, score, reasons };
    }),
    diagnostics: {
      selected: diagnostics.selected,
      unavailable: diagnostics.unavailable,
      skippedCount: diagnostics.skipped.length,
      mutationIntentDemotedCount: demoted.length,
      mutationIntentDemoted: demoted.map(({ actionId }) => actionId),
    },
  };
  return { result, loadedActionIds: matches.map(({ actionId }) => actionId) };
}

function searchToolsBm25(plan: SearchablePlan, args: unknown): Found {
  const { data, error } = WordsSchema.safeParse(args);
  return error ? explain(error) : refer(rank(plan, data).matches);
}

function searchToolsRegex(plan: SearchablePlan, args: unknown): Found {
  const { data, error } = PatternSchema.safeParse(args);
  if (error) return explain(error);
  // An empty list is truthy, so a valid pattern without matches succeeds with no tools. Only a
  // missing list is reported as an invalid regex.
  const found = findToolsByPattern(plan.deferredCatalog, data.pattern, limitOf(plan, data.limit));
  return found ? refer(found) : { error: "Tool search regex is invalid" };
}

function searchToolsOpenAIClient(plan: SearchablePlan, args: unknown): Found {
  // The arguments may come wrapped in a further `arguments` object. `{ arguments: { query:
  // "weather station", limit: 1 } }` is unwrapped first, then `query` stands in for the absent
  // `goal` and the check passes. An empty `goal` isn't replaced, since `??` passes over null and
  // undefined only, and so it fails.
  const asked = isRecord(args) && isRecord(args.arguments) ? args.arguments : args;
  const { error } = GoalSchema.safeParse(
    isRecord(asked) ? { ...asked, goal: asked.goal ?? asked.query } : asked,
  );
  if (error) return explain(error);
  // The search gets `asked` as the model wrote it, not the checked copy with the filled-in `goal`.
  // The model's own limit travels inside it, next to the configured one.
  const result = executeClientToolSearch(plan.catalog, asked, {
    limit: plan.decision.config.localSearchLimit,
    allowedActionIds: idsOf(plan.deferredCatalog),
  });
  // A name that has no action id in the plan adds nothing, so this list can be shorter than the
  // tools in the result.
  const loadedActionIds = result.tools.flatMap(({ name }) => plan.providerNameToActionId.get(name) ?? []);
  return { result, loadedActionIds };
}

/**
 * The whole catalog is handed over, but only deferred tools are allowed as matches; the eager ones
 * are passed separately.
 */
function rank(plan: SearchablePlan, { query, limit }: z.infer<typeof WordsSchema>): ToolSearchResult {
  return rankToolCatalog(plan.catalog, query, {
    limit: limitOf(plan, limit),
    allowedActionIds: idsOf(plan.deferredCatalog),
    eagerActionIds: idsOf(plan.eagerCatalog),
  });
}

/**
 * The model may ask for fewer tools than configured, never for more. With 3 configured, 50 gives
 * 3, 2 gives 2, null gives 3 and 0 stays 0.
 */
function limitOf({ decision }: SearchablePlan, asked: number | null | undefined): number {
  const { localSearchLimit } = decision.config;
  return Math.min(asked ?? localSearchLimit, localSearchLimit);
}

function refer(tools: readonly { readonly actionId: string; readonly providerName: string }[]): Found {
  return {
    result: tools.map(({ providerName }) => ({ type: "tool_reference", toolName: providerName })),
    loadedActionIds: idsOf(tools),
  };
}

function idsOf(tools: readonly { readonly actionId: string }[]): string[] {
  return tools.map(({ actionId }) => actionId);
}

function explain({ issues }: z.ZodError): Found {
  // Puts the path before the message, as in "query: ...". A problem with the arguments as a whole
  // has an empty path and leaves the message alone.
  const wrong = issues.map(({ path, message }) => [...path, message].join(": "));
  return { error: `Invalid arguments for ${TOOL_SEARCH_TOOL_NAME}: ${wrong.join("; ")}` };
}
