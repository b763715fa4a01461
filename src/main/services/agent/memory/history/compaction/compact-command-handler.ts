/*
 * Carries one compaction command from the request to the result that is shown. The command is
 * recorded as queued first, then the handler waits until the conversation has settled, and only
 * then does it call the compactThread function it was given. An error in the wait or in the
 * compaction is logged and turned into a failed record, so the caller gets a result with a status
 * instead of an exception. Whatever the outcome, the answer goes through toPublicResult, which
 * copies the record and narrows the checkpoint.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { SummaryCheckpoint } from "../checkpoints/summary-checkpoint.ts";
import {
  type CommandArtifact,
  type CommandArtifactStatus,
  cloneCommandArtifact,
} from "./command-artifact.ts";
import { COMPACT_COMMAND, type CommandArtifactStore } from "./command-artifact-store.ts";
import { describeCustomText, warnOfCustomText } from "./custom-text.ts";
import type { CompactionRequest, CompactionResult } from "./thread-compactor.ts";

export interface CompactRequest {
  readonly threadId: string;
  /** How the window knows the command. */
  readonly clientRequestId?: string | undefined;
  /** What the user wrote after the command. Only noted. */
  readonly unsupportedCustomText?: string | undefined;
}

export type PublicCheckpoint = Pick<
  SummaryCheckpoint,
  | "id"
  | "status"
  | "coveredStartMessageId"
  | "coveredEndMessageId"
  | "coveredMessageCount"
  | "tokenCount"
  | "createdAt"
  | "completedAt"
>;

export interface CompactCommandResult {
  readonly status: CommandArtifactStatus;
  readonly artifact: CommandArtifact;
  /**
   * The same texts as in the artifact, in an array of their own.
   */
  readonly warnings: readonly string[];
  readonly checkpoint?: PublicCheckpoint;
}

export interface CompactCommandHandlerParts {
  readonly commandArtifactStore: CommandArtifactStore;
  /** Resolves when nobody writes to the conversation. */
  readonly waitForThreadSettlement: (threadId: string) => Promise<void>;
  /**
   * The handler doesn't know the history budget, so whoever supplies this function has to add it,
   * as ContextCompaction does.
   */
  readonly compactThread: (
    request: Omit<CompactionRequest, "historyBudget" | "now">,
  ) => Promise<CompactionResult>;
}

const SOURCE = "chat-command";

/** Takes the command to compact a conversation. It never fails once the command is recorded. */
export class CompactCommandHandler {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.compaction");
  readonly #parts: CompactCommandHandlerParts;

  constructor(parts: CompactCommandHandlerParts) {
    this.#parts = parts;
  }

  async compactThreadContext({
    request,
    invocationId = null,
  }: {
    readonly request: CompactRequest;
    readonly invocationId?: string | null;
  }): Promise<CompactCommandResult> {
    const { threadId, clientRequestId, unsupportedCustomText } = request;
    const warnings = warnOfCustomText(unsupportedCustomText);
    const { commandArtifactStore, waitForThreadSettlement, compactThread } = this.#parts;
    // Recorded before the wait, so that a second command for the same conversation finds this one
    // and is refused. It stands outside the try because without a record there is nothing to mark
    // as failed: an error here reaches the caller. An undefined or empty clientRequestId adds no
    // key to the metadata.
    const artifact = await commandArtifactStore.createQueued({
      threadId,
      invocationId,
      warnings,
      command: COMPACT_COMMAND,
      metadata: {
        source: SOURCE,
        ...(clientRequestId && { clientRequestId }),
        ...describeCustomText(unsupportedCustomText),
      },
    });
    // A rejected record is already final. Going on would compact the conversation a second time
    // beside the command that holds it.
    if (artifact.status === "rejected") return toPublicResult({ artifact });
    try {
      await waitForThreadSettlement(threadId);
      // The await has to stay inside the try: if the promise were returned as it is, a rejection
      // of compactThread would pass the catch by and the record would stay unfinished.
      return toPublicResult(
        await compactThread({ threadId, artifactId: artifact.id, invocationId, unsupportedCustomText }),
      );
    } catch (error) {
      const failureReason = messageOf(error);
      this.#logger.warn("A conversation could not be compacted", { threadId, error: failureReason });
      const details = { failureReason, invocationId, warnings };
      return toPublicResult({ artifact: await commandArtifactStore.markFailed(artifact.id, details) });
    }
  }
}

/**
 * The checkpoint is passed on whenever there is one, also with a failed command, so the status of
 * the command and that of the checkpoint have to be read separately.
 */
function toPublicResult({
  artifact,
  checkpoint,
}: Pick<CompactionResult, "artifact" | "checkpoint">): CompactCommandResult {
  return {
    status: artifact.status,
    artifact: cloneCommandArtifact(artifact),
    warnings: [...artifact.warnings],
    ...(checkpoint && { checkpoint: toPublicCheckpoint(checkpoint) }),
  };
}

/** What the window is shown; the summary stands in the command's record. */
function toPublicCheckpoint(checkpoint: SummaryCheckpoint): PublicCheckpoint {
  // The fields are picked by name, so anything else on a checkpoint, such as generatorMetadata,
  // stays out of the result until it is listed here and in PublicCheckpoint.
  const { id, status, coveredStartMessageId, coveredEndMessageId, coveredMessageCount } = checkpoint;
  const { tokenCount, createdAt, completedAt } = checkpoint;
  return {
    id,
    status,
    coveredStartMessageId,
    coveredEndMessageId,
    coveredMessageCount,
    tokenCount,
    createdAt,
    completedAt,
  };
}
