/*
 * Sums up the earlier part of a conversation and returns it with the tail that stays verbatim. A
 * preview decides on the split and the prompt; if that prompt is too long for the model, the
 * transcript is cut into pieces that are read in order, each along with the summary so far. An
 * answer that is far too long is condensed once more. Blank answers make the whole call fail.
 */
import { getStaticModelInfo } from "../../../../../../../shared/models/static-models.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import type { ThreadMetadata } from "../../threads/agent-thread.ts";
import { toInjectedSummary } from "../injected-summary.ts";
import { requireSummary } from "../require-summary.ts";
import {
  buildForkSummaryPreview,
  type ForkSummaryPreview,
  type SummaryOptions,
  splitTail,
} from "./build-fork-summary-preview.ts";
import { cutTranscript } from "./cut-transcript.ts";
import { type SummaryMessage, toVerbatimMessage, type VerbatimMessage } from "./summary-message.ts";
import type { GeneratedSummary, SummaryModelExecutor } from "./summary-model-executor.ts";
import { buildSummaryPrompt, formatTranscript, type TranscriptMessage } from "./summary-prompts.ts";

export interface SummaryMemoryReader {
  getMessages(threadId: string, resourceId: string): Promise<readonly SummaryMessage[]>;
  getThread(threadId: string): Promise<{ readonly title: string; readonly metadata: ThreadMetadata } | null>;
}

export interface SummarizeOptions extends SummaryOptions {
  readonly signal?: AbortSignal | undefined;
  /** How much the model can read at once. */
  readonly contextWindow?: number | undefined;
}

export interface ConversationSummary {
  /** Empty when nothing was summed up. */
  readonly summary: string;
  readonly verbatimMessages: readonly VerbatimMessage[];
  /**
   * Counts the last answer only, since it takes the place of those before it.
   */
  readonly summaryTokenCount: number;
  readonly summarizedMessageCount: number;
  /**
   * Adds up every call, including those whose answers were replaced.
   */
  readonly summarizationCostUsd: number;
}

const FALLBACK_CONTEXT_WINDOW_TOKENS = 8192;
// The estimate can be too low, and the answer needs room as well.
const READABLE_SHARE = 0.5;
// Small models write more than they are asked for. What has no room in a history would not be sent at all.
const LONGEST_OVERRUN = 2;

/** Condenses conversations, however long, into one text. */
export class ConversationSummarizer {
  readonly #memoryReader: SummaryMemoryReader;
  readonly #modelExecutor: SummaryModelExecutor;

  constructor(parts: {
    readonly memoryReader: SummaryMemoryReader;
    readonly modelExecutor: SummaryModelExecutor;
  }) {
    this.#memoryReader = parts.memoryReader;
    this.#modelExecutor = parts.modelExecutor;
  }

  async summarize(
    threadId: string,
    resourceId: string,
    options: SummarizeOptions = {},
  ): Promise<ConversationSummary> {
    return this.summarizeMessages(await this.#memoryReader.getMessages(threadId, resourceId), options);
  }

  async summarizeMessages(
    messages: readonly SummaryMessage[],
    options: SummarizeOptions = {},
  ): Promise<ConversationSummary> {
    const preview = buildForkSummaryPreview(messages, options);
    const { verbatimMessages, summarizedMessageCount } = preview;
    const counts = { summaryTokenCount: 0, summarizationCostUsd: 0 };
    if (!preview.shouldSummarize) return { ...counts, summary: "", verbatimMessages, summarizedMessageCount };

    // Each prompt is built from this when its turn comes, so every answer must be stored before
    // the next prompt is made.
    let summary = "";
    const goOn = async (userPrompt: string) => {
      const { text, usage, costUsd } = await this.#ask(preview, userPrompt, options);
      summary = requireSummary(text);
      counts.summaryTokenCount = usage.completionTokens;
      counts.summarizationCostUsd += costUsd;
    };
    // One after the other, never in parallel: a piece is read together with what came out of the
    // pieces before it.
    for (const userPrompt of listPrompts(preview, messages, options)) await goOn(userPrompt(summary));
    // With 200 tokens allowed, a summary is sent back only above an estimated 400. This happens
    // once, and the new answer is not measured again.
    if (estimateTokens(summary) > preview.maxSummaryTokens * LONGEST_OVERRUN) {
      // Without a piece the transcript consists of the summary alone.
      await goOn(continuePrompt(preview, summary));
    }
    return { ...counts, summary, verbatimMessages, summarizedMessageCount };
  }

  #ask(
    { modelId, systemPrompt, maxSummaryTokens }: ForkSummaryPreview,
    userPrompt: string,
    { signal }: SummarizeOptions,
  ): Promise<GeneratedSummary> {
    // The limit holds for each call, not for all of them together.
    const options = { maxTokens: maxSummaryTokens, signal };
    return this.#modelExecutor.generate(modelId, systemPrompt, userPrompt, options);
  }
}

/** One prompt where the model can read everything at once; otherwise each one goes on from the summary so far. */
function listPrompts(
  preview: ForkSummaryPreview,
  messages: readonly SummaryMessage[],
  { contextWindow, verbatimTailCount }: SummarizeOptions,
): ((summarySoFar: string) => string)[] {
  const { modelId, maxSummaryTokens, estimatedInputTokens, userPrompt } = preview;
  // A window of 8000 tokens counts as 4000 readable ones. A window given by the caller goes before
  // the one known for the model.
  const readableTokens = READABLE_SHARE * (contextWindow ?? windowOf(modelId));
  // No summary exists yet when there is a single prompt, so the argument is left out.
  if (estimatedInputTokens <= readableTokens) return [() => userPrompt];
  // Takes the same tail count as the preview, so that both split at the same message.
  const [earlier] = splitTail(messages, verbatimTailCount);
  // Leaves room for the summary that goes with each piece: 4000 readable and 500 for the summary
  // give pieces of 3500. With 3000 for the summary, half of the readable part is used instead,
  // 2000, so that pieces never shrink to nothing.
  const pieceTokens = Math.max(readableTokens - maxSummaryTokens, readableTokens / 2);
  return cutTranscript(earlier.map(toVerbatimMessage), pieceTokens).map(
    (piece) => (summarySoFar) => continuePrompt(preview, summarySoFar, piece),
  );
}

function continuePrompt(
  { strategy, maxSummaryTokens }: ForkSummaryPreview,
  summarySoFar: string,
  piece: readonly TranscriptMessage[] = [],
): string {
  const transcript = formatTranscript([...asTranscript(summarySoFar), ...piece]);
  return buildSummaryPrompt(transcript, strategy, maxSummaryTokens);
}

function asTranscript(summary: string): TranscriptMessage[] {
  const { role, content } = toInjectedSummary(summary);
  // Before the first answer there is no summary, and a heading with nothing below it would only
  // mislead the model.
  return summary ? [{ role, content: String(content) }] : [];
}

function windowOf(modelId: string): number {
  // Models that are not in the static list are treated as having a small window.
  return getStaticModelInfo(modelId)?.contextWindow ?? FALLBACK_CONTEXT_WINDOW_TOKENS;
}
