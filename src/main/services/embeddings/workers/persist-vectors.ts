/*
 * Writes finished vectors into the semantic database in one batch, over a client that is opened
 * and closed for each task. The outcome is told in counts, which the caller has to read, since a
 * failed write is logged and not thrown.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type {
  SemanticVectorRecord,
  VectorWriteCounts,
} from "../../vectors/workers/semantic-vector-record.ts";
import { WorkerSemanticDbClient } from "../../vectors/workers/worker-semantic-db-client.ts";

export interface EmbedPersistTask {
  readonly semanticDbPath: string;
  readonly records: readonly SemanticVectorRecord[];
}

export interface EmbedPersistResult extends VectorWriteCounts {
  readonly totalRecords: number;
}

/** Writes vectors that were made elsewhere. Never fails: where nothing could be written, all records count as failed. */
export function persistVectors(
  taskId: string,
  { semanticDbPath, records }: EmbedPersistTask,
  logger: NamedLogger,
): EmbedPersistResult {
  const totalRecords = records.length;
  logger.info("Embed persist task received", { taskId, semanticDbPath, recordCount: totalRecords });
  const client = new WorkerSemanticDbClient(semanticDbPath, logger);
  try {
    // Within the try, so a database that can't be opened is answered like a failed write: three
    // records give 0 upserted, 3 failed, 3 in total.
    client.connect();
    const counts = client.batchUpsert(records);
    logger.info("Embed persist task completed", { taskId, ...counts });
    return { ...counts, totalRecords };
  } catch (error) {
    logger.error("Embed persist task failed", { taskId, error: messageOf(error) });
    return { upsertedCount: 0, failedCount: totalRecords, totalRecords };
  } finally {
    // Runs after a failed connect as well.
    client.close();
  }
}
