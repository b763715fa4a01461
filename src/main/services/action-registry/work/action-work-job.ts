/*
 * Defines what a job of action work looks like, both as a zod schema and as types. The constant
 * lists are the single source: the unions are derived from them, and the schema's enums use the
 * same lists. Two helpers read a job's state, one from its status and one from its error message.
 */
import { z } from "zod";
import { ACTION_SURFACES } from "../../../../../shared/actions/action-capabilities.ts";

/**
 * Stored rows are checked against these lists when they are read back, so removing or renaming a
 * value makes rows that still carry it unreadable.
 */
export const ACTION_WORK_STATUSES = [
  "queued",
  "running",
  "succeeded",
  "failed",
  "canceling",
  "canceled",
] as const;
export const ACTION_WORK_EXECUTION_MODES = ["sync", "durable", "model", "agentic", "adapter"] as const;
export const ACTION_WORK_PERSISTENCE_MODES = [
  "return-only",
  "durable-job",
  "derived-block",
  "resource-artifact",
  "metadata-update",
] as const;
export const ACTION_WORK_SINK_TYPES = [
  "return",
  "derived-block",
  "resource-artifact",
  "metadata-update",
] as const;
export const ACTION_WORK_RESULT_STATUSES = ["persisted", "returned", "failed"] as const;

export type ActionWorkExecutionMode = (typeof ACTION_WORK_EXECUTION_MODES)[number];
export type ActionWorkPersistenceMode = (typeof ACTION_WORK_PERSISTENCE_MODES)[number];
export type ActionWorkSinkType = (typeof ACTION_WORK_SINK_TYPES)[number];
export type ActionWorkResultStatus = (typeof ACTION_WORK_RESULT_STATUSES)[number];

/**
 * Milliseconds as a whole number; a fraction such as 12.5 is rejected.
 */
const EpochMs = z.int();

/**
 * Both readonly calls matter: the inner ones cover progress, error and metadata, the last one the
 * job itself. Changing a job means building a new one.
 */
export const ActionWorkJobSchema = z
  .object({
    jobId: z.string(),
    actionId: z.string(),
    vaultId: z.string(),
    actorId: z.string(),
    actorType: z.string(),
    surface: z.enum(ACTION_SURFACES).optional(),
    /** The invocation that asked for the work. */
    invocationId: z.string(),
    status: z.enum(ACTION_WORK_STATUSES),
    executionMode: z.enum(ACTION_WORK_EXECUTION_MODES),
    persistenceMode: z.enum(ACTION_WORK_PERSISTENCE_MODES),
    progress: z.object({ completed: z.int(), total: z.int(), message: z.string().optional() }).readonly(),
    cancelRequested: z.boolean(),
    createdAt: EpochMs,
    updatedAt: EpochMs,
    startedAt: EpochMs.optional(),
    completedAt: EpochMs.optional(),
    error: z.object({ type: z.string(), message: z.string() }).readonly().optional(),
    result: z.unknown().optional(),
    metadata: z.record(z.string(), z.unknown()).readonly().optional(),
    idempotencyKey: z.string().optional(),
  })
  .readonly();

export type ActionWorkJob = z.infer<typeof ActionWorkJobSchema>;

/** What one result sink has kept of a job. */
export interface ActionWorkResult {
  readonly resultId: string;
  readonly jobId: string;
  readonly sinkType: ActionWorkSinkType;
  readonly status: ActionWorkResultStatus;
  readonly createdAt: number;
  readonly ref?: string;
  readonly payload?: unknown;
}

/**
 * "canceling" is not terminal: such a job still has to reach one of the three final states.
 */
export function isTerminal({ status }: Pick<ActionWorkJob, "status">): boolean {
  return status === "succeeded" || status === "failed" || status === "canceled";
}

/** Why a job has failed that an earlier process has left behind. */
export const INTERRUPTION = "Kestrune was closed before this work was done";

/**
 * Compares the exact message, so rewording INTERRUPTION means that jobs recorded with the earlier
 * text are no longer recognised.
 */
export const wasInterrupted = ({ error }: Pick<ActionWorkJob, "error">): boolean =>
  error?.message === INTERRUPTION;
