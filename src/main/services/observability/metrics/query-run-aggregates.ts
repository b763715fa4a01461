import type Database from "better-sqlite3";
import { messageOf } from "../../../libs/message-of.ts";
import type { RunOutcome } from "../../receipts/build-run-receipt.ts";
import type { MetricsDatabases } from "./metrics-databases.ts";

export interface RunAggregates {
  readonly totalCost: number;
  readonly totalRuns: number;
  readonly failedRuns: number;
  /** In milliseconds, over the runs that have ended. */
  readonly totalDurationMs: number;
  readonly avgDurationMs: number;
}

/** A run that waits for somebody, or that the user has stopped, has not failed. */
const FAILED_RUN_OUTCOMES: readonly RunOutcome[] = [
  "failed_transient",
  "failed_permanent",
  "timed_out",
  "budget_exhausted",
];

// The clock may have been set back during a run.
const RUNS = `
  SELECT total(total_cost) AS totalCost, count(*) AS totalRuns,
    total(outcome IN (SELECT value FROM json_each(@failed))) AS failedRuns,
    total(duration) AS totalDurationMs, coalesce(avg(duration), 0) AS avgDurationMs
  FROM (
    SELECT total_cost, outcome,
      max(0, (julianday(completed_at) - julianday(started_at)) * 86400000) AS duration
    FROM agent_runs WHERE thread_id = @threadId
  )`;

// Receipts also know what attempts have cost that were given up. A run that has left none is known by its journal alone.
const COST_OF_RECEIPTS = `
  SELECT total(coalesce(
    (SELECT sum(cost_usd) FROM receipts.action_invocations AS receipt WHERE receipt.run_id = run.run_id),
    total_cost
  )) FROM agent_runs AS run WHERE thread_id = ?`;

export function queryRunAggregates(
  databases: MetricsDatabases,
  db: Database.Database,
  threadId: string,
): RunAggregates {
  const failed = JSON.stringify(FAILED_RUN_OUTCOMES);
  const runs = db.prepare<object, RunAggregates>(RUNS).get({ threadId, failed })!;
  if (!databases.receiptsAttached) return runs;
  try {
    return { ...runs, totalCost: db.prepare(COST_OF_RECEIPTS).pluck().get(threadId) as number };
  } catch (error) {
    databases.logReceiptsQueryFailure("Receipt-cost aggregate failed — falling back to agent_runs", {
      threadId,
      error: messageOf(error),
    });
    return runs;
  }
}
