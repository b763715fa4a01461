/*
 * Turns the conversation summarizer into a function that sums up the messages of one checkpoint
 * with a fixed model. It brings the messages into the summarizer's form, and returns the summary
 * with its token count and the model used.
 */
import type { TextModel } from "../../../usage/write-text.ts";
import type { CheckpointSummarizer } from "../checkpoints/checkpoint-summarizer.ts";
import { ConversationSummarizer } from "./conversation-summarizer.ts";
import { messageContentToText } from "./message-content-to-text.ts";
import type { SummaryModelExecutor } from "./summary-model-executor.ts";
import { countWords } from "./summary-prompts.ts";

export interface CheckpointSummarizerParts {
  readonly model: TextModel;
  readonly executor: SummaryModelExecutor;
  /** How long the summaries may become. */
  readonly maxSummaryTokens: number;
  readonly signal?: AbortSignal | undefined;
}

/** A shorter summary tells nothing, and a slow computer would take its time for it. */
const FEWEST_WORDS = 20;

/** Sums up what conversations leave out, with one model, if there is room for that. */
export function buildSummaryCheckpointSummarizer({
  model,
  executor,
  maxSummaryTokens,
  signal,
}: CheckpointSummarizerParts): CheckpointSummarizer | undefined {
  if (countWords(maxSummaryTokens) < FEWEST_WORDS) return undefined;
  // The reader can be empty because summarizeMessages is handed its messages and never reads any.
  const summarizer = new ConversationSummarizer({
    memoryReader: { getMessages: async () => [], getThread: async () => null },
    modelExecutor: executor,
  });
  const { modelId } = model.handle;
  return async (messages, checkpoint) => {
    // The messages come without times of their own here, so all share the start of the covered
    // range; the index in the id tells them apart.
    const createdAt = new Date(checkpoint.coveredStartCreatedAt);
    // Content without readable text is passed on as JSON rather than as nothing. The tail is 0
    // because only the summary is returned below, so messages kept verbatim would be lost.
    const { summary, summaryTokenCount, summarizedMessageCount } = await summarizer.summarizeMessages(
      messages.map(({ role, content }, index) => ({
        id: `${checkpoint.id}:${index}`,
        role,
        createdAt,
        content: messageContentToText(content) || JSON.stringify(content),
      })),
      {
        modelId,
        maxSummaryTokens,
        signal,
        contextWindow: model.info.contextWindow,
        strategy: "hybrid",
        verbatimTailCount: 0,
      },
    );
    return { summary, tokenCount: summaryTokenCount, metadata: { modelId, summarizedMessageCount } };
  };
}
