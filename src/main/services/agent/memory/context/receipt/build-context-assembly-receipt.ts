/*
 * Builds the record of one model call: sizes, counts, digests and scope, with the texts themselves
 * left out. The slot inputs are first read against the scope authority and the vault, then the
 * prompt is described and the token sections are counted. Those sections feed both the estimated
 * total and the inventory of sources, so the two agree. Nothing is stored or sent here; the caller
 * gets a plain object.
 */
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { digestOf } from "../../digest.ts";
import type {
  BudgetAllocation,
  BudgetProvenance,
  MemoryBudget,
} from "../../history/budget/context-budget.ts";
import type { HistoryMessage } from "../../history/checkpoints/checkpoint-summarizer.ts";
import type { HydratedHistory } from "../../history/hydrated-history.ts";
import { buildScopeAuthority, type ScopeAuthority } from "../../scope/build-scope-authority.ts";
import { estimateMessageTokens } from "../tool-results/estimate-message-tokens.ts";
import type { ToolResultTrimResult } from "../tool-results/trim-tool-results.ts";
import { type DescribedPrompt, describePrompt } from "./describe-prompt.ts";
import { listAmbientSources } from "./list-ambient-sources.ts";
import { normalizeBudgetAllocation } from "./normalize-budget-allocation.ts";
import {
  readBlockContextSlotInput,
  readDerivedSlotInput,
  readRetrievalSlotInput,
} from "./read-slot-inputs.ts";
import type { BlockContextSlotInput, DerivedSlotInput, RetrievalSlotInput } from "./slot-input.ts";
import {
  buildBlockContextSourceInventoryItem,
  buildDerivedSourceInventoryItem,
  buildRetrievalSourceInventoryItem,
  type SourceInventoryItem,
} from "./source-inventory-item.ts";

export interface ContextAssemblyInput extends DescribedPrompt {
  readonly assemblyId: string;
  readonly threadId: string;
  readonly vaultId: string;
  readonly model: string;
  /**
   * Either form is accepted, and normalizeBudgetAllocation brings it to one shape for the receipt.
   */
  readonly tokenBudget: BudgetAllocation | MemoryBudget;
  readonly budgetProvenance?: BudgetProvenance | undefined;
  /** With the summaries that stand in place of older messages. */
  readonly historyMessages: readonly HistoryMessage[];
  /** Of these messages, where somebody has counted already. */
  readonly selectedHistoryTokenEstimate?: number | undefined;
  /** How many messages the conversation had before this turn. */
  readonly totalHistoryMessages: number;
  /**
   * The selected ones must also be among historyMessages, because their tokens and their number
   * are subtracted from the history's.
   */
  readonly summaryCheckpoints?: HydratedHistory["summaryCheckpoints"] | undefined;
  /** Text, or a list of typed parts. */
  readonly userMessage: unknown;
  readonly toolNames: readonly string[];
  /**
   * Without it only the tool names are estimated.
   */
  readonly toolCatalogTokenEstimate?: number | undefined;
  readonly toolResults?: ToolResultTrimResult | undefined;
  readonly scopeAuthority?: ScopeAuthority | undefined;
  readonly retrieval?: Partial<RetrievalSlotInput> | undefined;
  readonly derived?: Partial<DerivedSlotInput> | undefined;
  readonly blockContext?: Partial<BlockContextSlotInput> | undefined;
  /**
   * Comes as a finished inventory item and is listed unchanged; its tokenEstimate also goes into
   * the total.
   */
  readonly attachment?: SourceInventoryItem | undefined;
}

const NO_TOOL_RESULTS: ToolResultTrimResult = {
  messages: [],
  tokenEstimate: 0,
  selected: 0,
  trimmed: 0,
  didTrim: false,
};

/**
 * Derived from the builder, so a change to the returned object changes this type as well. The
 * const assertion there keeps the fixed strings as literal types.
 */
export type ContextAssemblyReceipt = ReturnType<typeof buildContextAssemblyReceipt>;

/** What a model is about to read, from which sources and how much of each, but nothing of what it says. */
export function buildContextAssemblyReceipt(input: ContextAssemblyInput) {
  const { assemblyId, threadId, vaultId, model, budgetProvenance, summaryCheckpoints, attachment } = input;
  const authority = input.scopeAuthority ?? buildScopeAuthority({});
  // A sorted copy, so that the digest doesn't depend on the order of the tools and the caller's
  // list stays as it is.
  const toolNames = input.toolNames.toSorted().join("\n");
  const toolCatalogTokens = input.toolCatalogTokenEstimate ?? estimateTokens(toolNames);
  // Takes the messages out, as they hold the content of the results; only the counts reach the
  // receipt.
  const { messages: _messages, ...toolResults } = input.toolResults ?? NO_TOOL_RESULTS;
  const retrieval = readRetrievalSlotInput(input.retrieval, { authority, vaultId });
  const derived = readDerivedSlotInput(input.derived, { authority, vaultId });
  const prompt = describePrompt(input);
  // Contributions with blank content are in the list but not selected, just as compose leaves them
  // out.
  const selectedContributionCount = prompt.contributions.filter(({ selected }) => selected).length;
  const summaryTokens = countSummaryTokens(summaryCheckpoints);
  // Everything in here is added up to totalTokens, so a new key raises the total. Tool results are
  // reported beside the sections and block context only among the sources, so neither is in the
  // sum. With a history of 100 tokens of which 40 are summaries, the sections hold 60 and 40. If
  // the given estimate is below that of the summaries, the history counts as 0 and not as less.
  const sections = {
    systemPromptTokens: prompt.tokenEstimate,
    // Summaries count once, as such.
    historyTokens: Math.max(0, countHistoryTokens(input) - summaryTokens),
    ...(summaryTokens > 0 && { summaryCheckpointTokens: summaryTokens }),
    userMessageTokens: estimateMessageTokens({ content: input.userMessage }),
    toolCatalogTokens,
    retrievalTokens: retrieval.tokenEstimate,
    derivedTokens: derived.tokenEstimate,
    ...(attachment && { attachmentTokens: attachment.tokenEstimate }),
  };
  // The optional parts are spread in only when they exist, so their keys are absent rather than
  // undefined.
  return {
    assemblyId,
    threadId,
    vaultId,
    model,
    prompt,
    budget: {
      allocation: normalizeBudgetAllocation(input.tokenBudget),
      ...(budgetProvenance && { provenance: budgetProvenance }),
      estimated: {
        ...sections,
        toolResultsTokens: toolResults.tokenEstimate,
        totalTokens: Object.values(sections).reduce((sum, tokens) => sum + tokens, 0),
      },
    },
    toolCatalog: {
      count: input.toolNames.length,
      namesHash: digestOf(toolNames),
      tokenEstimate: toolCatalogTokens,
    },
    toolResults,
    ...(summaryCheckpoints && {
      summaryCheckpoints: { ...summaryCheckpoints, tokenEstimate: summaryTokens },
    }),
    scope: authority,
    sources: [
      ...listAmbientSources(input, selectedContributionCount, authority, sections),
      buildRetrievalSourceInventoryItem(retrieval, authority),
      buildDerivedSourceInventoryItem(derived, authority),
      buildBlockContextSourceInventoryItem(readBlockContextSlotInput(input.blockContext), authority),
    ],
    redaction: {
      rawPrompt: "omitted",
      promptLayerContent: "omitted",
      toolNames: "omitted",
      historyMessageContent: "omitted",
      ...(summaryCheckpoints && { summaryCheckpointContent: "omitted" }),
      userMessageContent: "omitted",
      retrievedBlockText: "omitted",
      derivedFactValues: "omitted",
      projectDocBodyText: "omitted",
      toolResultContent: "omitted",
      providerEndpoint: "omitted",
      providerSecrets: "omitted",
    },
  } as const;
}

function countHistoryTokens({ selectedHistoryTokenEstimate, historyMessages }: ContextAssemblyInput): number {
  // A given estimate of 0 is taken as it is; only a missing one leads to counting the messages.
  return (
    selectedHistoryTokenEstimate ??
    historyMessages.reduce((sum, message) => sum + estimateMessageTokens(message), 0)
  );
}

function countSummaryTokens(checkpoints: ContextAssemblyInput["summaryCheckpoints"]): number {
  // Omitted checkpoints don't count, as they aren't sent. Without checkpoints the sum is 0.
  return (checkpoints?.selected ?? []).reduce((sum, { tokenEstimate }) => sum + tokenEstimate, 0);
}
