/*
 * Describes a checkpoint twice, as the program uses it and as its table row holds it, and turns
 * the row into the former. On the way the names change and the metadata goes from JSON text to a
 * record. The two ends of its stretch can be had as message positions, which is how checkpoints
 * are compared with messages and with each other.
 */
import { type PlainRecord, parseRecord } from "../../../../../../../shared/values.ts";
import type { MessagePosition } from "../message-position.ts";

/**
 * A new checkpoint is pending. Ready can also follow failed, and superseded follows ready.
 */
export type SummaryCheckpointStatus = "pending" | "ready" | "superseded" | "failed";

/** A summary of a stretch of a conversation, from its first to its last message. Times are ISO-8601 texts. */
export interface SummaryCheckpoint {
  readonly id: string;
  readonly threadId: string;
  readonly status: SummaryCheckpointStatus;
  readonly coveredStartMessageId: string;
  readonly coveredStartCreatedAt: string;
  readonly coveredEndMessageId: string;
  readonly coveredEndCreatedAt: string;
  /**
   * Includes the messages of the summary that this one continues, so 20 covered there and 10 new
   * ones make 30.
   */
  readonly coveredMessageCount: number;
  /**
   * Identifies the stretch within its thread, so that asking for it again finds this checkpoint.
   */
  readonly rangeHash: string;
  /** Null until it is ready. */
  readonly summary: string | null;
  /** Of the summary. */
  readonly tokenCount: number;
  readonly generator: string;
  readonly generatorMetadata: Readonly<PlainRecord>;
  /**
   * Set by markFailed and cleared again by markReady.
   */
  readonly failureReason: string | null;
  /** The summary that covers this one's stretch as well. */
  readonly supersededBy: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  /**
   * Set when it becomes ready and also when it fails, so it does not by itself mean success.
   */
  readonly completedAt: string | null;
}

export interface SummaryCheckpointRow {
  readonly id: string;
  readonly thread_id: string;
  readonly status: SummaryCheckpointStatus;
  readonly covered_start_message_id: string;
  readonly covered_start_created_at: string;
  readonly covered_end_message_id: string;
  readonly covered_end_created_at: string;
  readonly covered_message_count: number;
  readonly range_hash: string;
  readonly summary: string | null;
  readonly token_count: number;
  readonly generator: string;
  readonly generator_metadata: string;
  readonly failure_reason: string | null;
  readonly superseded_by: string | null;
  readonly created_at: string;
  readonly updated_at: string;
  readonly completed_at: string | null;
}

/**
 * Metadata that parseRecord gives nothing for becomes an empty record, so that later metadata can
 * still be laid over it.
 */
export function toSummaryCheckpoint(row: SummaryCheckpointRow): SummaryCheckpoint {
  return {
    id: row.id,
    threadId: row.thread_id,
    status: row.status,
    coveredStartMessageId: row.covered_start_message_id,
    coveredStartCreatedAt: row.covered_start_created_at,
    coveredEndMessageId: row.covered_end_message_id,
    coveredEndCreatedAt: row.covered_end_created_at,
    coveredMessageCount: row.covered_message_count,
    rangeHash: row.range_hash,
    summary: row.summary,
    tokenCount: row.token_count,
    generator: row.generator,
    generatorMetadata: parseRecord(row.generator_metadata) ?? {},
    failureReason: row.failure_reason,
    supersededBy: row.superseded_by,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    completedAt: row.completed_at,
  };
}

export function startOf(checkpoint: SummaryCheckpoint): MessagePosition {
  return { createdAt: checkpoint.coveredStartCreatedAt, id: checkpoint.coveredStartMessageId };
}

export function endOf(checkpoint: SummaryCheckpoint): MessagePosition {
  return { createdAt: checkpoint.coveredEndCreatedAt, id: checkpoint.coveredEndMessageId };
}
