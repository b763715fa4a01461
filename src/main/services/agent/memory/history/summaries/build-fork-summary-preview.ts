/*
 * Works out what a summary would need without asking a model. The messages are split into an
 * earlier part, which goes into the prompt as a transcript, and a tail that is kept word for word.
 * With no earlier part there is nothing to sum up, and the result has empty prompts and zero
 * estimates.
 */
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import { type SummaryMessage, toVerbatimMessage, type VerbatimMessage } from "./summary-message.ts";
import {
  buildSummaryPrompt,
  formatTranscript,
  SUMMARY_SYSTEM_PROMPT,
  type SummaryStrategy,
} from "./summary-prompts.ts";

export interface SummaryOptions {
  readonly modelId?: string | undefined;
  readonly maxSummaryTokens?: number | undefined;
  /** How many of the latest messages are taken over word for word. */
  readonly verbatimTailCount?: number | undefined;
  readonly strategy?: SummaryStrategy | undefined;
}

/** What summing up a conversation will take. */
export interface ForkSummaryPreview {
  readonly shouldSummarize: boolean;
  readonly modelId: string;
  readonly maxSummaryTokens: number;
  readonly strategy: SummaryStrategy;
  readonly verbatimMessages: readonly VerbatimMessage[];
  readonly summarizedMessageCount: number;
  /**
   * Covers the system prompt and the user prompt together.
   */
  readonly estimatedInputTokens: number;
  /**
   * The full allowance, not a forecast of how long the answer will be.
   */
  readonly estimatedOutputTokens: number;
  readonly systemPrompt: string;
  readonly userPrompt: string;
}

const DEFAULT_SUMMARY_MODEL = "gpt-5.4-mini";
export const DEFAULT_SUMMARY_TOKENS = 2000;
const DEFAULT_VERBATIM_TAIL = 2;

export function buildForkSummaryPreview(
  messages: readonly SummaryMessage[],
  options: SummaryOptions = {},
): ForkSummaryPreview {
  // Defaults replace only what is undefined, so an explicit 0 is kept.
  const {
    modelId = DEFAULT_SUMMARY_MODEL,
    maxSummaryTokens = DEFAULT_SUMMARY_TOKENS,
    strategy = "hybrid",
  } = options;
  const [earlier, tail] = splitTail(messages, options.verbatimTailCount);
  const preview = { modelId, maxSummaryTokens, strategy, verbatimMessages: tail.map(toVerbatimMessage) };
  // The tail is still returned here, so short conversations are carried over whole.
  if (earlier.length === 0) {
    return {
      ...preview,
      shouldSummarize: false,
      summarizedMessageCount: 0,
      estimatedInputTokens: 0,
      estimatedOutputTokens: 0,
      systemPrompt: "",
      userPrompt: "",
    };
  }
  const transcript = formatTranscript(earlier.map(toVerbatimMessage));
  const systemPrompt = SUMMARY_SYSTEM_PROMPT;
  const userPrompt = buildSummaryPrompt(transcript, strategy, maxSummaryTokens);
  return {
    ...preview,
    shouldSummarize: true,
    summarizedMessageCount: earlier.length,
    estimatedInputTokens: estimateTokens(`${systemPrompt}\n\n${userPrompt}`),
    estimatedOutputTokens: maxSummaryTokens,
    systemPrompt,
    userPrompt,
  };
}

export function splitTail<Message>(
  messages: readonly Message[],
  tailCount = DEFAULT_VERBATIM_TAIL,
): [earlier: readonly Message[], tail: readonly Message[]] {
  // Of 5 messages a tail of 2 starts at 3. A tail of 9 starts at 0, where a negative start would
  // make slice count from the end. A negative tail counts as 0, which leaves every message in the
  // earlier part.
  const start = Math.max(0, messages.length - Math.max(0, tailCount));
  return [messages.slice(0, start), messages.slice(start)];
}
