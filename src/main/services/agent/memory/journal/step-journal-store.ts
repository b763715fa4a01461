import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import type { RunUsage } from "../../events/run-moments.ts";
import { withoutSecrets } from "../../jobs/stored-record.ts";
import { type AgentRun, type AgentRunRow, listRunsOfThread, toAgentRunRecord } from "./agent-run.ts";
import {
  type AgentStep,
  type AgentStepRow,
  type JournaledStep,
  type StepModelRequest,
  type StepModelResponse,
  toAgentStep,
  toAgentStepRow,
} from "./agent-step.ts";

export type NewAgentRun = Omit<AgentRun, "completedAt" | "totalUsage"> &
  Partial<Pick<AgentRun, "completedAt" | "totalUsage">>;

type AnsweringModel = Pick<StepModelRequest, "model" | "provider">;

export interface RunSummary {
  readonly totalSteps: number;
  readonly totalUsage: RunUsage;
  readonly totalCost: number;
  readonly toolCallCount: number;
  readonly approvalCount: number;
  readonly durationMs: number;
}

/** A call of a tool that still waits for somebody's decision. */
export interface PendingApproval {
  readonly runId: string;
  readonly stepNumber: number;
  readonly toolCallId: string;
  readonly toolName: string;
  readonly args: unknown;
  readonly requestedAt: string;
}

interface PendingApprovalRow extends Omit<PendingApproval, "toolName" | "args"> {
  readonly modelResponse: string;
}

const PENDING_APPROVALS = `
  SELECT run.run_id AS runId, step.step_number AS stepNumber, step.timestamp AS requestedAt,
    step.model_response AS modelResponse, approval.key AS toolCallId
  FROM agent_runs AS run JOIN agent_steps AS step USING (run_id) JOIN json_each(step.approvals) AS approval
  WHERE run.thread_id = ? AND approval.value = 'pending'
  ORDER BY run.run_id, step.step_number, approval.id`;

const TOOL_STEPS = `
  SELECT run_id AS runId, step_number AS stepNumber, timestamp,
    model_response -> '$.toolCalls' AS toolCalls, tool_results AS toolResults
  FROM agent_runs JOIN agent_steps USING (run_id)
  WHERE thread_id = ? AND tool_results IS NOT NULL
  ORDER BY started_at, run_id, step_number`;

type ToolStepRow = Omit<JournaledStep, "toolCalls" | "toolResults"> & {
  readonly toolCalls: string | null;
  readonly toolResults: string;
};

const NO_LIMIT = -1;

/** Keeps what each run of an agent did, step by step. A step never changes once it is written. */
export class StepJournalStore {
  readonly #connection: QueryConnection;

  constructor(connection: QueryConnection) {
    this.#connection = connection;
  }

  /** The tables come with the database. */
  async initialize(): Promise<void> {}

  async createRun(run: NewAgentRun): Promise<void> {
    const { completedAt, totalUsage } = run;
    const row: AgentRunRow = {
      run_id: run.runId,
      agent_id: run.agentId,
      thread_id: run.threadId,
      vault_id: run.vaultId,
      outcome: run.outcome || null,
      budget_config: JSON.stringify(run.budgetConfig),
      started_at: new Date(run.startedAt).toISOString(),
      completed_at: completedAt === undefined ? null : new Date(completedAt).toISOString(),
      total_steps: run.totalSteps,
      total_usage: totalUsage ? JSON.stringify(totalUsage) : null,
      total_cost: run.totalCost,
    };
    await this.#write(() =>
      this.#connection.run(this.#connection.compose.insertInto("agent_runs").values(row)),
    );
  }

  async appendStep(runId: string, step: AgentStep): Promise<void> {
    const row = withoutSecrets({ ...toAgentStepRow(step) }, ["model_response", "tool_results"]);
    await this.#write(() => {
      const { compose } = this.#connection;
      this.#connection.run(compose.insertInto("agent_steps").values({ run_id: runId, ...row }));
      this.#connection.run("UPDATE agent_runs SET total_steps = total_steps + 1 WHERE run_id = ?", runId);
    });
  }

  async completeRun(
    runId: string,
    outcome: string,
    { totalSteps, totalUsage, totalCost }: RunSummary,
  ): Promise<void> {
    await this.#write(() =>
      this.#connection.run(
        `UPDATE agent_runs SET outcome = ?, completed_at = ?, total_steps = ?, total_usage = ?, total_cost = ?
         WHERE run_id = ?`,
        outcome,
        new Date().toISOString(),
        totalSteps,
        JSON.stringify(totalUsage),
        totalCost,
        runId,
      ),
    );
  }

  async getRun(runId: string): Promise<AgentRun | null> {
    const row = this.#connection.get<AgentRunRow>("SELECT * FROM agent_runs WHERE run_id = ?", runId);
    return row ? toAgentRunRecord(row) : null;
  }

  async getSteps(runId: string): Promise<AgentStep[]> {
    return this.#connection
      .all<AgentStepRow>("SELECT * FROM agent_steps WHERE run_id = ? ORDER BY step_number", runId)
      .map(toAgentStep);
  }

  /** Which sources each step has shown to its model, and nothing else of what may be large. */
  async getPromptProjections(runId: string): Promise<unknown[]> {
    const sql = `SELECT model_response -> '$.promptProjection' AS projection
      FROM agent_steps WHERE run_id = ? ORDER BY step_number`;
    const rows = this.#connection.all<{ projection: string | null }>(sql, runId);
    return rows.map(({ projection }) => JSON.parse(projection ?? "null"));
  }

  /** One by one, since tools can answer a lot. Belongs in a thread. */
  *iterateToolStepsOfThread(threadId: string): Generator<JournaledStep> {
    const steps = this.#connection.raw.prepare<string, ToolStepRow>(TOOL_STEPS).iterate(threadId);
    for (const { toolCalls, toolResults, ...step } of steps) {
      yield { ...step, toolCalls: JSON.parse(toolCalls ?? "[]"), toolResults: JSON.parse(toolResults) };
    }
  }

  /** Who has answered last in a thread. */
  async findLastModel(threadId: string): Promise<AnsweringModel | undefined> {
    const sql = `SELECT model_request ->> '$.model' AS model, model_request ->> '$.provider' AS provider
      FROM agent_runs JOIN agent_steps USING (run_id) WHERE thread_id = ?
      ORDER BY started_at DESC, step_number DESC LIMIT 1`;
    return this.#connection.get<AnsweringModel>(sql, threadId);
  }

  async getStep(runId: string, stepNumber: number): Promise<AgentStep | null> {
    const sql = "SELECT * FROM agent_steps WHERE run_id = ? AND step_number = ?";
    const row = this.#connection.get<AgentStepRow>(sql, runId, stepNumber);
    return row ? toAgentStep(row) : null;
  }

  /** The oldest first. */
  async getRunsByThread(threadId: string): Promise<AgentRun[]> {
    return listRunsOfThread(this.#connection, threadId);
  }

  /** The newest first. */
  async getRunsByAgent(agentId: string, { limit = NO_LIMIT }: { limit?: number } = {}): Promise<AgentRun[]> {
    const sql = "SELECT * FROM agent_runs WHERE agent_id = ? ORDER BY started_at DESC LIMIT ?";
    return this.#connection.all<AgentRunRow>(sql, agentId, limit).map(toAgentRunRecord);
  }

  async getPendingApprovals(threadId: string): Promise<PendingApproval[]> {
    return this.#connection.all<PendingApprovalRow>(PENDING_APPROVALS, threadId).map(toPendingApproval);
  }

  async getRunSnapshot(runId: string): Promise<{ run: AgentRun; steps: AgentStep[] } | null> {
    const run = await this.getRun(runId);
    return run && { run, steps: await this.getSteps(runId) };
  }

  async clear(): Promise<void> {
    await this.#write(() => {
      this.#connection.run("DELETE FROM agent_steps");
      this.#connection.run("DELETE FROM agent_runs");
    });
  }

  #write<Result>(write: () => Result): Promise<Result> {
    return writeWithoutStalling(() => this.#connection, write);
  }
}

function toPendingApproval({ modelResponse, ...approval }: PendingApprovalRow): PendingApproval {
  const { toolCalls }: StepModelResponse = JSON.parse(modelResponse);
  const call = toolCalls.find(({ toolCallId }) => toolCallId === approval.toolCallId);
  return { ...approval, toolName: call?.toolName ?? "", args: call?.args ?? {} };
}
