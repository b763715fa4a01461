/*
 * Stores what has been summed up of each conversation and how far each attempt got. A checkpoint
 * begins as pending and becomes ready or failed; a failed one can still become ready, and a ready
 * one turns superseded when a summary that encloses its stretch is finished. The same stretch
 * leads to the same row, found by its range hash. Creating and marking go through one write path
 * and return the row as read from the table.
 */
import { randomUUID } from "node:crypto";
import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../../database/write-without-stalling.ts";
import { estimateTokens } from "../../../../../libs/estimate-tokens.ts";
import type { MessagePosition } from "../message-position.ts";
import { buildCoveredRange, type CoveredRange } from "./covered-range.ts";
import {
  type SummaryCheckpoint,
  type SummaryCheckpointRow,
  type SummaryCheckpointStatus,
  toSummaryCheckpoint,
} from "./summary-checkpoint.ts";

export interface NewSummaryCheckpoint {
  readonly threadId: string;
  /** The oldest first. */
  readonly coveredMessages: readonly MessagePosition[];
  /** The summary that the covered messages follow on, where it is to be part of the new one. */
  readonly continues?: SummaryCheckpoint | undefined;
  readonly generator: string;
  readonly generatorMetadata?: Readonly<PlainRecord> | undefined;
  /**
   * Used only for a new row; a stretch that has a checkpoint already keeps its id.
   */
  readonly id?: string;
  readonly now?: string;
}

export interface FinishedSummary {
  readonly summary: string;
  readonly tokenCount?: number | undefined;
  readonly generatorMetadata?: Readonly<PlainRecord> | undefined;
  readonly now?: string;
}

export interface FailedSummary {
  readonly reason: string;
  readonly generatorMetadata?: Readonly<PlainRecord> | undefined;
  readonly now?: string;
}

export interface CheckpointFilter {
  readonly threadId: string;
  /** Only those whose last message is older. */
  readonly before?: string;
  /**
   * Counts from the newest back, 20 when absent.
   */
  readonly limit?: number;
}

const LISTED_CHECKPOINTS = 20;

/** Keeps the summaries that stand for older parts of conversations. */
export class SummaryCheckpointStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /** The table comes with the database. */
  async initialize(): Promise<void> {}

  /** There is one checkpoint for each stretch of a conversation: whoever asks again gets the same, however it ended. */
  async createPending(checkpoint: NewSummaryCheckpoint): Promise<SummaryCheckpoint> {
    const { threadId, coveredMessages, continues } = checkpoint;
    if (coveredMessages.length === 0) {
      throw new Error("Cannot create a summary checkpoint for an empty range");
    }
    const range = buildCoveredRange(threadId, coveredMessages, continues);
    const id = checkpoint.id ?? randomUUID();
    return this.#write(() => {
      // Looked up in the same write that inserts, so that a second request for the stretch finds
      // the first one's row.
      const known = this.getByThreadAndRangeHash(threadId, range.rangeHash);
      if (known) return known;
      this.#insert(id, range, checkpoint);
      return this.#read(id, `Failed to read inserted summary checkpoint ${id}`);
    });
  }

  /** Retires the summaries whose stretches are part of this one's. */
  markReady(
    id: string,
    { summary, tokenCount = estimateTokens(summary), generatorMetadata, now = timestamp() }: FinishedSummary,
  ): Promise<SummaryCheckpoint> {
    return this.#write(() => {
      // Read first for the stretch and metadata needed below, and so that an unknown id fails
      // before anything is written.
      const checkpoint = this.#read(id);
      this.#connection.run(
        `UPDATE agent_thread_summary_checkpoints
         SET status = 'ready', summary = ?, token_count = ?, generator_metadata = ?, failure_reason = NULL,
           updated_at = ?, completed_at = ?
         WHERE id = ?`,
        summary,
        tokenCount,
        mergeMetadata(checkpoint, generatorMetadata),
        now,
        now,
        id,
      );
      // Only ready summaries are retired, and not this one itself. Both bounds may be equal: once
      // 1 to 40 is ready, 1 to 20 and 21 to 40 are superseded, while 30 to 50 stays. The times are
      // compared as texts, which needs them all in one ISO-8601 form.
      this.#connection.run(
        `UPDATE agent_thread_summary_checkpoints SET status = 'superseded', superseded_by = ?, updated_at = ?
         WHERE thread_id = ? AND id <> ? AND status = 'ready'
           AND covered_start_created_at >= ? AND covered_end_created_at <= ?`,
        id,
        now,
        checkpoint.threadId,
        id,
        checkpoint.coveredStartCreatedAt,
        checkpoint.coveredEndCreatedAt,
      );
      return this.#read(id, `Failed to read ready summary checkpoint ${id}`);
    });
  }

  /**
   * Sets a completion time as well. The row stays, so that the next request for the same stretch
   * finds it and markReady can still finish it, which clears the reason.
   */
  markFailed(
    id: string,
    { reason, generatorMetadata, now = timestamp() }: FailedSummary,
  ): Promise<SummaryCheckpoint> {
    return this.#write(() => {
      const checkpoint = this.#read(id);
      this.#connection.run(
        `UPDATE agent_thread_summary_checkpoints
         SET status = 'failed', generator_metadata = ?, failure_reason = ?, updated_at = ?, completed_at = ?
         WHERE id = ?`,
        mergeMetadata(checkpoint, generatorMetadata),
        reason,
        now,
        now,
        id,
      );
      return this.#read(id, `Failed to read failed summary checkpoint ${id}`);
    });
  }

  /** The newest ones, the oldest first. */
  async listReadyForHydration(filter: CheckpointFilter): Promise<SummaryCheckpoint[]> {
    return this.#list(["ready"], filter);
  }

  /** The newest ones, the oldest first. */
  async listPendingOrFailedForHydration(filter: CheckpointFilter): Promise<SummaryCheckpoint[]> {
    return this.#list(["pending", "failed"], filter);
  }

  async deleteByThread(threadId: string): Promise<void> {
    const sql = "DELETE FROM agent_thread_summary_checkpoints WHERE thread_id = ?";
    await this.#write(() => this.#connection.run(sql, threadId));
  }

  getById(id: string): SummaryCheckpoint | null {
    return this.#find("id = ?", id);
  }

  /**
   * The hash is built from the thread, both end messages with their times, and the message count.
   */
  getByThreadAndRangeHash(threadId: string, rangeHash: string): SummaryCheckpoint | null {
    return this.#find("thread_id = ? AND range_hash = ?", threadId, rangeHash);
  }

  /**
   * The callbacks here are synchronous, so nothing else in this process runs between their reads
   * and writes.
   */
  #write<Result>(write: () => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#connection, write);
  }

  /**
   * The condition becomes part of the statement as it stands, so it must be fixed text; values
   * belong in the parameters, in the order of the question marks.
   */
  #find(condition: string, ...parameters: readonly string[]): SummaryCheckpoint | null {
    const sql = `SELECT * FROM agent_thread_summary_checkpoints WHERE ${condition}`;
    const row = this.#connection.get<SummaryCheckpointRow>(sql, ...parameters);
    return row ? toSummaryCheckpoint(row) : null;
  }

  /**
   * For rows that must exist. The complaint tells an unknown id from a row that cannot be read
   * back after a write.
   */
  #read(id: string, complaint = `Summary checkpoint ${id} not found`): SummaryCheckpoint {
    const checkpoint = this.getById(id);
    if (!checkpoint) throw new Error(complaint);
    return checkpoint;
  }

  /**
   * Begins without a text and with a token count of zero; markReady fills in both.
   */
  #insert(
    id: string,
    range: CoveredRange,
    { generator, generatorMetadata = {}, now = timestamp() }: NewSummaryCheckpoint,
  ): void {
    const row: SummaryCheckpointRow = {
      id,
      thread_id: range.threadId,
      status: "pending",
      covered_start_message_id: range.startMessageId,
      covered_start_created_at: range.startCreatedAt,
      covered_end_message_id: range.endMessageId,
      covered_end_created_at: range.endCreatedAt,
      covered_message_count: range.messageCount,
      range_hash: range.rangeHash,
      summary: null,
      token_count: 0,
      generator,
      generator_metadata: JSON.stringify(generatorMetadata),
      failure_reason: null,
      superseded_by: null,
      created_at: now,
      updated_at: now,
      completed_at: null,
    };
    this.#connection.run(this.#connection.compose.insertInto("agent_thread_summary_checkpoints").values(row));
  }

  /**
   * Sorts from the newest end so that the limit cuts off the oldest, then turns the rows around:
   * of 25 stretches with a limit of 20, the five oldest are missing and the sixth comes first. The
   * id settles the order of equal times.
   */
  #list(
    statuses: readonly SummaryCheckpointStatus[],
    { threadId, before, limit = LISTED_CHECKPOINTS }: CheckpointFilter,
  ): SummaryCheckpoint[] {
    const query = this.#connection.compose
      .selectFrom("agent_thread_summary_checkpoints")
      .selectAll()
      .where("thread_id", "=", threadId)
      .where("status", "in", statuses)
      .$if(before !== undefined, (all) => all.where("covered_end_created_at", "<", before))
      .orderBy("covered_end_created_at", "desc")
      .orderBy("id", "desc")
      .limit(limit);
    return this.#connection.all<SummaryCheckpointRow>(query.compile()).map(toSummaryCheckpoint).reverse();
  }
}

/**
 * Given values win key by key: a stored modelId survives when only an attempt is given. Nested
 * records are replaced whole.
 */
function mergeMetadata(checkpoint: SummaryCheckpoint, given: Readonly<PlainRecord> = {}): string {
  return JSON.stringify({ ...checkpoint.generatorMetadata, ...given });
}

function timestamp(): string {
  return new Date().toISOString();
}
