import type Database from "better-sqlite3";
import { messageOf } from "../../../libs/message-of.ts";
import { NOT_ALLOWED } from "../../receipts/classify-receipt-error-type.ts";
import type { MetricsDatabases } from "./metrics-databases.ts";

export interface ToolUse {
  readonly toolName: string;
  readonly callCount: number;
  readonly successCount: number;
  readonly notAllowedCount: number;
  readonly avgDurationMs: number;
}

// An answer leaves a receipt, too, although it calls no tool.
const CALLS_OF_RECEIPTS = `
  SELECT coalesce(nullif(action_id, ''), 'unknown') AS toolName,
    error_type IS NULL AND commit_status IS NOT 'rolled_back' AS isSuccess,
    error_type IS NOT NULL AND error_type IN (SELECT value FROM json_each(@notAllowed)) AS isNotAllowed,
    coalesce(duration_ms, 0) AS durationMs, NULL AS calledAt
  FROM agent_runs JOIN receipts.action_invocations USING (run_id)
  WHERE thread_id = @threadId AND action_id IS NOT 'model.respond'`;

const CALLS_OF_JOURNAL = `
  SELECT coalesce(call.value ->> 'toolName', 'unknown') AS toolName,
    coalesce(call.value ->> 'error', '') = '' AS isSuccess,
    coalesce(call.value ->> 'error', '') LIKE 'HITL approval %' AS isNotAllowed, NULL AS durationMs,
    printf('%s %06d', timestamp, call.key) AS calledAt
  FROM agent_runs AS run JOIN agent_steps AS step USING (run_id)
    JOIN json_each(
      CASE WHEN json_valid(tool_results) AND json_type(tool_results) = 'array' THEN tool_results ELSE '[]' END
    ) AS call
  WHERE thread_id = @threadId`;

const LEFT_NO_RECEIPT = `
  NOT EXISTS (SELECT 1 FROM receipts.action_invocations AS receipt WHERE receipt.run_id = run.run_id)`;

/** By tool. Receipts know more; runs that have left none are known by their journal. */
export function queryToolBreakdown(
  databases: MetricsDatabases,
  db: Database.Database,
  threadId: string,
): ToolUse[] {
  if (!databases.receiptsAttached) return queryToolBreakdownFromJson(db, threadId);
  try {
    const calls = `${CALLS_OF_RECEIPTS} UNION ALL ${CALLS_OF_JOURNAL} AND ${LEFT_NO_RECEIPT}`;
    return groupByTool(db, calls, threadId);
  } catch (error) {
    const message = "Receipts-backed tool breakdown failed — falling back to JSON projection";
    databases.logReceiptsQueryFailure(message, { threadId, error: messageOf(error) });
    return queryToolBreakdownFromJson(db, threadId);
  }
}

export function queryToolBreakdownFromJson(db: Database.Database, threadId: string): ToolUse[] {
  return groupByTool(db, CALLS_OF_JOURNAL, threadId);
}

export function queryToolCallCount(breakdown: readonly ToolUse[]): number {
  return breakdown.reduce((sum, { callCount }) => sum + callCount, 0);
}

function groupByTool(db: Database.Database, calls: string, threadId: string): ToolUse[] {
  const sql = `
    SELECT toolName, count(*) AS callCount, sum(isSuccess) AS successCount,
      sum(isNotAllowed) AS notAllowedCount, CAST(round(coalesce(avg(durationMs), 0)) AS INTEGER) AS avgDurationMs
    FROM (${calls}) GROUP BY toolName ORDER BY callCount DESC, min(calledAt), toolName`;
  return db.prepare<object, ToolUse>(sql).all({ threadId, notAllowed: JSON.stringify(NOT_ALLOWED) });
}
