/*
 * Takes one compaction from a running command artifact to its final state. The older messages are
 * selected, a checkpoint is created for them, the summarizer writes the text, and the checkpoint
 * becomes ready before the artifact is marked as successful. Two records are thus kept in step:
 * the checkpoint with the summary, and the artifact that tells how the command went. A
 * conversation that is too short ends as a no-op, and a failure while summarizing is stored in
 * both records and returned as a result.
 */
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import {
  type CheckpointSummarizer,
  type CheckpointSummary,
  summarizeForCheckpoint,
} from "../checkpoints/checkpoint-summarizer.ts";
import type { SummaryCheckpoint } from "../checkpoints/summary-checkpoint.ts";
import type { SummaryCheckpointStore } from "../checkpoints/summary-checkpoint-store.ts";
import type { HistorySource } from "../read-backwards.ts";
import { settleWithin } from "../settle-within.ts";
import type { CommandArtifact, CommandArtifactStatus } from "./command-artifact.ts";
import type { CommandArtifactStore } from "./command-artifact-store.ts";
import { describeCustomText, warnOfCustomText } from "./custom-text.ts";
import { type CompactionEligibility, selectCompactableMessages } from "./select-compactable-messages.ts";

export interface ThreadCompactorParts {
  readonly messageStore: HistorySource;
  readonly checkpointStore: SummaryCheckpointStore;
  readonly commandArtifactStore: CommandArtifactStore;
  /**
   * Without one, a ready checkpoint can still be reused, but a new summary fails.
   */
  readonly summarizer?: CheckpointSummarizer | undefined;
  readonly pageSize?: number;
  readonly minimumTrimmedMessages?: number;
  readonly maxCompactableMessages?: number;
  /**
   * Zero, like leaving it out, means no time limit.
   */
  readonly summarizerTimeoutMs?: number;
  readonly generator?: string;
  readonly generatorMetadata?: Readonly<PlainRecord>;
}

export interface CompactionRequest {
  readonly threadId: string;
  readonly artifactId: string;
  readonly historyBudget: number;
  readonly invocationId?: string | null | undefined;
  readonly unsupportedCustomText?: string | null | undefined;
  readonly now?: string;
}

export interface CompactionResult {
  readonly status: CommandArtifactStatus;
  readonly artifact: CommandArtifact;
  readonly warnings: readonly string[];
  /**
   * Left out when the run ended before a checkpoint was created.
   */
  readonly checkpoint?: SummaryCheckpoint;
}

const GENERATOR = "thread-compactor";
/**
 * Spread after the other generator metadata, so that a source given there can't replace it.
 */
const SOURCE = { source: "manual-compact" };

const NOTHING_TO_COMPACT = "The conversation is short enough to be sent whole.";
const NO_SUMMARIZER = "No model is there to write the summary.";
const TOO_SLOW = "The model took too long to write the summary.";

/** Puts a summary in the place of older messages, when the user asks for it. */
export class ThreadCompactor {
  readonly #parts: ThreadCompactorParts;

  constructor(parts: ThreadCompactorParts) {
    this.#parts = parts;
  }

  async compactThread(request: CompactionRequest): Promise<CompactionResult> {
    const { threadId, artifactId, historyBudget, invocationId, unsupportedCustomText, now } = request;
    const { commandArtifactStore: artifacts, messageStore: store, checkpointStore } = this.#parts;
    const warnings = warnOfCustomText(unsupportedCustomText);
    const metadata = describeCustomText(unsupportedCustomText);
    // Marked before the messages are read, so that the command shows as running while the
    // selection and the summary take their time.
    await artifacts.markRunning(artifactId, { invocationId, warnings, metadata, now });

    const { pageSize, minimumTrimmedMessages, maxCompactableMessages } = this.#parts;
    const eligibility = await selectCompactableMessages({
      store,
      threadId,
      historyBudget,
      maxCompactableTokens: historyBudget,
      pageSize,
      minimumTrimmedMessages,
      maxCompactableMessages,
    });
    const counts = countsOf(eligibility);
    // Ends before a checkpoint is created; the counts tell how far the conversation was from the
    // minimum.
    if (!eligibility.eligible) {
      const details = { reason: NOTHING_TO_COMPACT, metadata: counts };
      return toResult(await artifacts.markNoop(artifactId, details));
    }
    // This can hand back an earlier checkpoint in place of a new one, so its status is looked at
    // before it is filled. In the generator metadata later spreads win: the counts and the text's
    // description replace equal keys of the configured metadata.
    const checkpoint = await checkpointStore.createPending({
      threadId,
      coveredMessages: eligibility.compactableMessages,
      generator: this.#parts.generator ?? GENERATOR,
      generatorMetadata: {
        ...this.#parts.generatorMetadata,
        ...SOURCE,
        historyBudget,
        ...counts,
        ...metadata,
      },
    });
    return this.#fillCheckpoint(artifactId, checkpoint, eligibility, warnings);
  }

  /**
   * Copies the covered range and the summary of a checkpoint to the artifact. The status isn't
   * checked here, so the caller has to pass a ready checkpoint; a missing summary is stored as an
   * empty text.
   */
  async markArtifactSuccessFromCheckpoint(
    artifactId: string,
    checkpoint: SummaryCheckpoint,
    warnings: readonly string[],
    metadata: Readonly<PlainRecord>,
  ): Promise<CompactionResult> {
    const summary = checkpoint.summary ?? "";
    const details = { ...coveredBy(checkpoint), summary, warnings, metadata };
    return toResult(await this.#parts.commandArtifactStore.markSuccess(artifactId, details), checkpoint);
  }

  /** The summary is used from now on, also where the command can't be shown as done. */
  async markArtifactSuccessOrFailedFromCheckpoint(
    artifactId: string,
    checkpoint: SummaryCheckpoint,
    warnings: readonly string[],
    metadata: Readonly<PlainRecord>,
  ): Promise<CompactionResult> {
    try {
      // The await matters: without it a rejection would leave the method past the catch.
      return await this.markArtifactSuccessFromCheckpoint(artifactId, checkpoint, warnings, metadata);
    } catch (error) {
      // The checkpoint keeps its ready status; the flag in the artifact's metadata tells this
      // failure from one of the summarizer.
      return this.#fail(artifactId, checkpoint, messageOf(error), {
        checkpointReadyButArtifactSuccessFailed: true,
      });
    }
  }

  /**
   * Decides by the checkpoint's status. Ready with a summary is reused without asking the model,
   * pending and failed are filled, and whatever else ends as a no-op, which includes a ready
   * checkpoint whose summary is empty.
   */
  async #fillCheckpoint(
    artifactId: string,
    checkpoint: SummaryCheckpoint,
    eligibility: CompactionEligibility,
    warnings: readonly string[],
  ): Promise<CompactionResult> {
    const { commandArtifactStore: artifacts, checkpointStore, summarizer } = this.#parts;
    const succeed = (ready: SummaryCheckpoint, reusedExistingCheckpoint: boolean) =>
      this.markArtifactSuccessOrFailedFromCheckpoint(artifactId, ready, warnings, {
        reusedExistingCheckpoint,
      });
    if (checkpoint.status === "ready" && checkpoint.summary) return succeed(checkpoint, true);
    if (checkpoint.status !== "pending" && checkpoint.status !== "failed") {
      const reason = `Existing checkpoint is ${checkpoint.status}.`;
      const noop = await artifacts.markNoop(artifactId, { ...coveredBy(checkpoint), reason });
      return toResult(noop, checkpoint);
    }
    if (!summarizer) return this.#failBoth(artifactId, checkpoint, NO_SUMMARIZER);

    let ready: SummaryCheckpoint;
    // Covers both the writing and the storing of the summary, so an error in either marks
    // checkpoint and artifact as failed.
    try {
      const messages = eligibility.compactableMessages;
      const summary = await this.#runSummarizerWithTimeout(
        summarizeForCheckpoint(summarizer, messages, checkpoint),
      );
      const generatorMetadata = { ...summary.metadata, ...SOURCE };
      ready = await checkpointStore.markReady(checkpoint.id, { ...summary, generatorMetadata });
    } catch (error) {
      return this.#failBoth(artifactId, checkpoint, messageOf(error));
    }
    // Stands outside the try, whose catch is there to mark the checkpoint as failed, while this
    // one is ready by now.
    return succeed(ready, false);
  }

  /**
   * The work has already begun when its promise arrives, so the limit bounds the waiting and
   * doesn't by itself stop the model.
   */
  #runSummarizerWithTimeout(summary: Promise<CheckpointSummary>): Promise<CheckpointSummary> {
    const { summarizerTimeoutMs = 0 } = this.#parts;
    return summarizerTimeoutMs > 0 ? settleWithin(summary, summarizerTimeoutMs, TOO_SLOW) : summary;
  }

  /**
   * The checkpoint goes first, so that the result carries the failed checkpoint as the store gives
   * it back.
   */
  async #failBoth(
    artifactId: string,
    checkpoint: SummaryCheckpoint,
    reason: string,
  ): Promise<CompactionResult> {
    const failed = await this.#parts.checkpointStore.markFailed(checkpoint.id, { reason });
    return this.#fail(artifactId, failed, reason);
  }

  async #fail(
    artifactId: string,
    checkpoint: SummaryCheckpoint,
    failureReason: string,
    metadata?: Readonly<PlainRecord>,
  ): Promise<CompactionResult> {
    const details = { ...coveredBy(checkpoint), failureReason, metadata };
    return toResult(await this.#parts.commandArtifactStore.markFailed(artifactId, details), checkpoint);
  }
}

/**
 * Status and warnings come from the stored artifact and not from the run, so the result agrees
 * with what was saved.
 */
function toResult(artifact: CommandArtifact, checkpoint?: SummaryCheckpoint): CompactionResult {
  const { status, warnings } = artifact;
  return { status, artifact, warnings, ...(checkpoint && { checkpoint }) };
}

function countsOf(eligibility: CompactionEligibility) {
  const { totalMessages, selectedWindow, compactableMessages, minimumTrimmedMessages } = eligibility;
  return {
    totalMessages,
    selectedMessageCount: selectedWindow.messages.length,
    compactableMessageCount: compactableMessages.length,
    compactableOmittedMessageCount: eligibility.compactableOmittedMessageCount,
    minimumTrimmedMessages,
  };
}

/**
 * The fields by which an artifact points to its checkpoint; the summary isn't among them and is
 * added on success.
 */
function coveredBy(checkpoint: SummaryCheckpoint) {
  const {
    id: checkpointId,
    coveredStartMessageId,
    coveredEndMessageId,
    coveredMessageCount,
    rangeHash,
  } = checkpoint;
  return { checkpointId, coveredStartMessageId, coveredEndMessageId, coveredMessageCount, rangeHash };
}
