import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import {
  type AssembledHistory,
  isComplete,
  toHydratedHistory,
  withoutSummarized,
} from "./assembled-history.ts";
import type { MemoryBudget } from "./budget/context-budget.ts";
import type { HistoryMessage } from "./checkpoints/checkpoint-summarizer.ts";
import { NO_SUMMARIES, type SelectedSummaries, selectSummaries } from "./checkpoints/select-summaries.ts";
import { summarizePrefix } from "./checkpoints/summarize-prefix.ts";
import { startOf } from "./checkpoints/summary-checkpoint.ts";
import {
  CHECKPOINT_BUDGET_RATIO,
  MINIMUM_TRIMMED_MESSAGES,
  type SummaryCheckpointOptions,
} from "./checkpoints/summary-checkpoint-options.ts";
import { type HydratedHistory, toCheckpointEntry } from "./hydrated-history.ts";
import { KeyedQueue } from "./keyed-queue.ts";
import { isBefore, type MessagePosition } from "./message-position.ts";
import type { HistorySource } from "./read-backwards.ts";
import { type MessageWindow, narrowWindow, selectSlidingWindow, windowOf } from "./select-sliding-window.ts";
import { settleWithin } from "./settle-within.ts";

export interface ThreadHistoryHydratorOptions {
  readonly pageSize?: number;
  readonly summaryCheckpoints?: SummaryCheckpointOptions;
}

interface Turn {
  readonly threadId: string;
  readonly historyBudget: number;
  readonly totalMessages: number;
}

const INJECTED_CHECKPOINT_LIMIT = 4;
const LONGEST_DELAY_MS = 30_000;
const NOTHING_SENT: AssembledHistory = {
  window: windowOf([]),
  recent: windowOf([]),
  summaries: NO_SUMMARIES,
};

// Each summary goes on from the one before.
const summaryWork = new KeyedQueue();

/**
 * Chooses what a model is sent of a conversation: the newest messages word for word, and summaries of what is older. The
 * messages reach back to the end of the summaries, and the next summary is written before they no longer can.
 */
export class ThreadHistoryHydrator {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.history");
  readonly #store: HistorySource;
  readonly #pageSize: number | undefined;
  readonly #checkpoints: SummaryCheckpointOptions | undefined;

  constructor(store: HistorySource, options: ThreadHistoryHydratorOptions = {}) {
    this.#store = store;
    this.#pageSize = options.pageSize;
    this.#checkpoints = options.summaryCheckpoints;
  }

  async hydrate(
    threadId: string,
    budget: Pick<MemoryBudget, "historyBudget">,
  ): Promise<readonly HistoryMessage[]> {
    return (await this.hydrateWithMetrics(threadId, budget)).messages;
  }

  async hydrateWithMetrics(
    threadId: string,
    { historyBudget }: Pick<MemoryBudget, "historyBudget">,
  ): Promise<HydratedHistory> {
    const totalMessages = await this.#store.getMessageCount(threadId);
    if (totalMessages === 0 || historyBudget <= 0) {
      return toHydratedHistory(NOTHING_SENT, totalMessages);
    }
    const turn = { threadId, historyBudget, totalMessages };
    let history = await this.#assemble(turn);
    if (this.#canComplete(turn, history)) {
      await this.#waitForSummary(turn, history);
      history = await this.#assemble(turn);
    } else {
      await this.maybeGenerateCheckpoint(turn, history);
    }
    return toHydratedHistory(history, totalMessages);
  }

  selectRecentMessages(turn: Turn): Promise<MessageWindow> {
    return selectSlidingWindow({ ...turn, store: this.#store, pageSize: this.#pageSize });
  }

  /** How many tokens of the history can be summaries. */
  resolveCheckpointBudget(historyBudget: number): number {
    if (!this.#checkpoints || historyBudget <= 1) return 0;
    const { checkpointBudgetRatio = CHECKPOINT_BUDGET_RATIO } = this.#checkpoints;
    const budget = this.#checkpoints.checkpointBudget ?? Math.floor(historyBudget * checkpointBudgetRatio);
    return Math.min(Math.max(budget, 0), historyBudget - 1);
  }

  /** The summaries of what is older than this message. */
  async hydrateSummaryCheckpoints(
    { threadId, historyBudget }: Turn,
    oldest: MessagePosition,
  ): Promise<SelectedSummaries> {
    if (!this.#checkpoints) return NO_SUMMARIES;
    const { store, maxInjectedCheckpoints: limit = INJECTED_CHECKPOINT_LIMIT } = this.#checkpoints;
    const before = oldest.createdAt;
    const unfinished = await store.listPendingOrFailedForHydration({ threadId, before, limit });
    const ready = await store.listReadyForHydration({ threadId, limit });
    const summaries = selectSummaries(
      // One that was written for a smaller model also covers some of what this one reads word for word.
      ready.filter((checkpoint) => isBefore(startOf(checkpoint), oldest)),
      this.resolveCheckpointBudget(historyBudget),
    );
    const omitted = unfinished.map((checkpoint) => ({
      ...toCheckpointEntry(checkpoint, 0),
      reason: checkpoint.status === "failed" ? ("failed" as const) : ("pending" as const),
    }));
    return { ...summaries, omitted: [...omitted, ...summaries.omitted] };
  }

  /** Has a summary written of what soon can't be sent word for word any more. */
  async maybeGenerateCheckpoint(turn: Turn, history: AssembledHistory): Promise<void> {
    if (!this.#needsSummary(turn, history)) return;
    if (this.#checkpoints?.asyncGeneration === false) return this.#summarizeOlder(turn, history);
    setTimeout(() => {
      this.#summarizeOlder(turn, history).catch((error) => this.#reportFailure(turn, error));
    }, 0);
  }

  async generateCheckpointForTrimmedPrefix(
    threadId: string,
    oldest: MessagePosition,
    trimmedCount: number,
  ): Promise<void> {
    const options = this.#checkpoints;
    if (!options || trimmedCount < this.#minimumTrimmedMessages) return;
    const reading = { store: this.#store, pageSize: this.#pageSize, threadId, before: oldest };
    await summaryWork.run(threadId, () => summarizePrefix(options, { ...reading, trimmedCount }));
  }

  get #minimumTrimmedMessages(): number {
    return this.#checkpoints?.minimumTrimmedMessages ?? MINIMUM_TRIMMED_MESSAGES;
  }

  async #assemble(turn: Turn): Promise<AssembledHistory> {
    const { historyBudget, totalMessages } = turn;
    const all = await this.selectRecentMessages(turn);
    const recent = narrowWindow(all, historyBudget - this.resolveCheckpointBudget(historyBudget));
    const [oldest] = recent.messages;
    if (!oldest || all.messages.length >= totalMessages) {
      return { window: all, recent, summaries: NO_SUMMARIES };
    }
    const summaries = await this.hydrateSummaryCheckpoints(turn, oldest);
    const affordable = narrowWindow(all, historyBudget - summaries.tokenEstimate);
    return { window: withoutSummarized(affordable, recent, summaries), recent, summaries };
  }

  #needsSummary(turn: Turn, history: AssembledHistory): boolean {
    const { window, recent, summaries } = history;
    const olderCount = turn.totalMessages - recent.messages.length;
    if (!this.#checkpoints || olderCount < this.#minimumTrimmedMessages) return false;
    if (!isComplete(history, turn.totalMessages)) return true;
    const room = turn.historyBudget - window.tokenEstimate - summaries.tokenEstimate;
    const isAlmostFull = room < this.resolveCheckpointBudget(turn.historyBudget) / 2;
    return isAlmostFull && window.messages.length > recent.messages.length;
  }

  /** Whether the model would miss something that a summary can tell it. */
  #canComplete(turn: Turn, history: AssembledHistory): boolean {
    const canSummarize = this.#checkpoints?.summarizer !== undefined;
    return canSummarize && !isComplete(history, turn.totalMessages) && this.#needsSummary(turn, history);
  }

  // Rare, since summaries are written ahead: the last turn was very long, or the model is a smaller one than before.
  async #waitForSummary(turn: Turn, history: AssembledHistory): Promise<void> {
    const work = this.#summarizeOlder(turn, history);
    if (this.#checkpoints?.asyncGeneration === false) return work;
    const reported = work.catch((error) => this.#reportFailure(turn, error));
    try {
      await settleWithin(reported, LONGEST_DELAY_MS, "The answer does not wait for the summary any longer");
    } catch (error) {
      this.#reportFailure(turn, error);
    }
  }

  async #summarizeOlder({ threadId, totalMessages }: Turn, { recent }: AssembledHistory): Promise<void> {
    const [oldest] = recent.messages;
    if (!oldest) return;
    const trimmedCount = totalMessages - recent.messages.length;
    await this.generateCheckpointForTrimmedPrefix(threadId, oldest, trimmedCount);
  }

  #reportFailure({ threadId }: Turn, error: unknown): void {
    const details = { threadId, error: messageOf(error) };
    this.#logger.warn("Summary checkpoint background generation failed", details);
  }
}
