import type { MemoryBudget } from "../../memory/history/budget/context-budget.ts";
import type { CheckpointSummarizer } from "../../memory/history/checkpoints/checkpoint-summarizer.ts";
import { historyBefore } from "../../memory/history/history-before.ts";
import type { HydratedHistory } from "../../memory/history/hydrated-history.ts";
import type { MessagePosition } from "../../memory/history/message-position.ts";
import { buildSummaryCheckpointSummarizer } from "../../memory/history/summaries/build-summary-checkpoint-summarizer.ts";
import { ProviderSummaryExecutor } from "../../memory/history/summaries/provider-summary-executor.ts";
import { summaryTokensFor } from "../../memory/history/summaries/summary-tokens-for.ts";
import { ThreadHistoryHydrator } from "../../memory/history/thread-history-hydrator.ts";
import type { ResolvedRunModel } from "../../runs/resolve-run-model.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

export interface SummarizerRequest {
  readonly agentId: string;
  readonly model: Pick<ResolvedRunModel, "model" | "modelInfo">;
  readonly historyBudget: number;
  readonly signal: AbortSignal;
}

export interface RunHistoryRequest extends Omit<SummarizerRequest, "historyBudget"> {
  readonly threadId: string;
  /** What is about to be answered. It may be kept already, and is no history yet. */
  readonly question: MessagePosition | undefined;
  readonly memoryBudget: MemoryBudget;
}

const GENERATOR = "agent-engine-chat";

/** What was said before, with summaries of what is too long ago. */
export async function hydrateRunHistory(
  { threadId, question, memoryBudget, ...request }: RunHistoryRequest,
  { stores, expenses }: Pick<ChatRunnerParts, "stores" | "expenses">,
): Promise<HydratedHistory> {
  const { messageStore, summaryCheckpointStore: store } = stores;
  const { historyBudget } = memoryBudget;
  const hydrator = new ThreadHistoryHydrator(
    question ? historyBefore(messageStore, question) : messageStore,
    {
      summaryCheckpoints: {
        store,
        generator: GENERATOR,
        generatorMetadata: { modelId: request.model.model.modelId },
        summarizer: buildRunSummarizer({ ...request, historyBudget }, expenses),
      },
    },
  );
  return hydrator.hydrateWithMetrics(threadId, memoryBudget);
}

/** The model of the run writes the summaries too. One that nobody has described can't: nobody knows what it takes in. */
function buildRunSummarizer(
  { agentId, model: { model: handle, modelInfo: info }, historyBudget, signal }: SummarizerRequest,
  expenses: ChatRunnerParts["expenses"],
): CheckpointSummarizer | undefined {
  if (!info) return undefined;
  const model = { handle, info };
  return buildSummaryCheckpointSummarizer({
    model,
    signal,
    maxSummaryTokens: summaryTokensFor(historyBudget),
    executor: new ProviderSummaryExecutor({
      findModel: () => model,
      expenses,
      actor: { type: "agent", id: agentId },
    }),
  });
}
