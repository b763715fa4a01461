import type { PlainRecord } from "../../../../../../shared/values.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { BudgetConfig } from "../../budgets/budget-config.ts";
import type { RunUsage } from "../../events/run-moments.ts";

/** A row of `agent_runs`. */
export interface AgentRunRow {
  readonly run_id: string;
  readonly agent_id: string;
  readonly thread_id: string;
  readonly vault_id: string;
  readonly outcome: string | null;
  /** JSON text, as the usage. */
  readonly budget_config: string;
  /** ISO-8601 text, as the completion. */
  readonly started_at: string;
  readonly completed_at: string | null;
  readonly total_steps: number | null;
  readonly total_usage: string | null;
  readonly total_cost: number | null;
}

/** A run as its journal keeps it. Times are in epoch milliseconds. */
export interface AgentRun {
  readonly runId: string;
  readonly agentId: string;
  readonly threadId: string;
  readonly vaultId: string;
  /** Empty while the run goes on. */
  readonly outcome: string;
  /** For a run of an outside program: which program that was. */
  readonly budgetConfig: Partial<BudgetConfig> | Readonly<PlainRecord>;
  readonly startedAt: number;
  readonly completedAt: number;
  readonly totalSteps: number;
  readonly totalUsage: RunUsage;
  readonly totalCost: number;
}

export const NO_USAGE: RunUsage = { promptTokens: 0, completionTokens: 0, totalTokens: 0 };

export function toAgentRunRecord(row: AgentRunRow): AgentRun {
  return {
    runId: row.run_id,
    agentId: row.agent_id,
    threadId: row.thread_id,
    vaultId: row.vault_id,
    outcome: row.outcome ?? "",
    budgetConfig: row.budget_config ? JSON.parse(row.budget_config) : {},
    startedAt: Date.parse(row.started_at),
    completedAt: Date.parse(row.completed_at ?? row.started_at),
    totalSteps: row.total_steps ?? 0,
    totalUsage: row.total_usage === null ? NO_USAGE : JSON.parse(row.total_usage),
    totalCost: row.total_cost ?? 0,
  };
}

/** The oldest first. */
export function listRunsOfThread(connection: QueryConnection, threadId: string): AgentRun[] {
  return connection
    .all<AgentRunRow>("SELECT * FROM agent_runs WHERE thread_id = ? ORDER BY started_at", threadId)
    .map(toAgentRunRecord);
}
