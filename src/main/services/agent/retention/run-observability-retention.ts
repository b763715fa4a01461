/*
 * Deletes expired events of agents in three scopes, one after the other, each with its own
 * cut-off. A scope is swept in small chunks, with a pause for other work after each full one,
 * until nothing is due or its limit of chunks is reached. The counts of the scopes are then added
 * up, logged and returned.
 */
import { setImmediate as letOthersWork } from "node:timers/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { DEFAULT_RETENTION_BUDGET, type RetentionBudget } from "./retention-budget.ts";

export interface RetentionOptions {
  /** How many events go at once. */
  readonly chunkSize?: number;
  readonly maxChunksPerScope?: number;
}

export interface RetentionRunSummary {
  readonly lifecycleDeleted: number;
  readonly granularDeleted: number;
  readonly evalDeleted: number;
  /** Large payloads that went with their events. */
  readonly blobsDeleted: number;
  /**
   * Chunks that deleted something; a last, empty one isn't counted.
   */
  readonly chunks: number;
  /** Whether the next pass has something to do already. */
  readonly hasMore: boolean;
}

interface Sweep {
  /** To the event store, which may be opened anew between two chunks. */
  readonly connect: () => QueryConnection;
  readonly chunkSize: number;
  readonly maxChunksPerScope: number;
}

interface SweptScope {
  readonly deleted: number;
  readonly blobs: number;
  readonly chunks: number;
  readonly hasMore: boolean;
}

const DAY_MS = 86_400_000;
// With its entries in the indexes, a chunk takes a few milliseconds.
const CHUNK_SIZE = 200;
/**
 * With chunks of 200, a pass deletes at most 50,000 events per scope and leaves the rest to the
 * next one.
 */
const MAX_CHUNKS_PER_SCOPE = 250;

const EVAL = "type LIKE 'agent.eval.%'";
const GRANULAR = "(type LIKE 'agent.step.%' OR type = 'agent.model.call' OR type LIKE 'agent.tool.%')";
/**
 * Takes whatever the other two don't, such as `agent.context.assembly`, so a new type of event is
 * kept for the lifecycle days until it is added above. No event falls into two scopes.
 */
const LIFECYCLE = `NOT (${EVAL} OR ${GRANULAR})`;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.retention");

/** Deletes the events of agents that are older than the budget keeps them, the oldest first. */
export async function runObservabilityRetention(
  connect: () => QueryConnection,
  budget: RetentionBudget = DEFAULT_RETENTION_BUDGET,
  now = Date.now(),
  options: RetentionOptions = {},
): Promise<RetentionRunSummary> {
  const chunkSize = toCount(options.chunkSize, CHUNK_SIZE);
  const maxChunksPerScope = toCount(options.maxChunksPerScope, MAX_CHUNKS_PER_SCOPE);
  const sweep = { connect, chunkSize, maxChunksPerScope };
  // The comparison is strict: with 180 days, an event exactly that old stays, and one a
  // millisecond older goes.
  const evals = await sweepScope(EVAL, now - budget.evalDays * DAY_MS, sweep);
  const granular = await sweepScope(GRANULAR, now - budget.granularDays * DAY_MS, sweep);
  const lifecycle = await sweepScope(LIFECYCLE, now - budget.lifecycleDays * DAY_MS, sweep);
  const scopes = [evals, granular, lifecycle];
  const summary = {
    lifecycleDeleted: lifecycle.deleted,
    granularDeleted: granular.deleted,
    evalDeleted: evals.deleted,
    blobsDeleted: scopes.reduce((sum, { blobs }) => sum + blobs, 0),
    chunks: scopes.reduce((sum, { chunks }) => sum + chunks, 0),
    hasMore: scopes.some(({ hasMore }) => hasMore),
  };
  logger.info("observability-retention completed", { ...summary, budget, chunkSize, maxChunksPerScope });
  return summary;
}

async function sweepScope(types: string, cutOff: number, sweep: Sweep): Promise<SweptScope> {
  const { connect, chunkSize, maxChunksPerScope } = sweep;
  // The count, the delete and the last check share this query and its two parameters. The oldest
  // are those with the lowest `seq`. `types` becomes part of the SQL itself, so pass nothing but
  // the constants above.
  const due = `SELECT seq FROM events WHERE source = 'agent' AND timestamp < ? AND ${types} ORDER BY seq LIMIT ?`;
  let deleted = 0;
  let blobs = 0;
  for (let chunks = 0; chunks < maxChunksPerScope; chunks++) {
    // The payloads have to be counted before the delete: afterwards the same query would select
    // the next events.
    const chunk = await writeWithoutStalling(connect, (connection) => ({
      blobs: countBlobs(connection, due, cutOff, chunkSize),
      deleted: connection.run(`DELETE FROM events WHERE seq IN (${due})`, cutOff, chunkSize).changes,
    }));
    if (chunk.deleted === 0) return { deleted, blobs, chunks, hasMore: false };
    deleted += chunk.deleted;
    blobs += chunk.blobs;
    // A chunk that isn't full was the last. 450 due events go as 200, 200 and 50, which makes 3
    // chunks and saves a fourth query.
    if (chunk.deleted < chunkSize) return { deleted, blobs, chunks: chunks + 1, hasMore: false };
    await letOthersWork();
  }
  // The limit may have been reached with the very last due event, so one more look decides.
  const hasMore = connect().get(due, cutOff, 1) !== undefined;
  return { deleted, blobs, chunks: maxChunksPerScope, hasMore };
}

/** Files of early versions have no table for them. */
function countBlobs(connection: QueryConnection, due: string, cutOff: number, chunkSize: number): number {
  // The count serves the summary alone, so an error gives 0 and the delete after it still runs.
  try {
    const sql = `SELECT COUNT(*) AS count FROM event_blobs WHERE event_seq IN (${due})`;
    return connection.get<{ count: number }>(sql, cutOff, chunkSize)?.count ?? 0;
  } catch {
    return 0;
  }
}

/**
 * 0, negative numbers, fractions and NaN count as not given. A chunk size of 0 would delete
 * nothing and end each scope at once.
 */
function toCount(given: number | undefined, usual: number): number {
  return given !== undefined && Number.isInteger(given) && given > 0 ? given : usual;
}
