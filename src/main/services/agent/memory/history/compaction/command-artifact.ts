/*
 * Translates the record of a user's command between the shape that the program works with and the
 * flat, snake_case row that is stored. Warnings and metadata are JSON texts in the row and live
 * values in the artifact, so they are parsed on the way in and written as text on the way out. The
 * two mapping functions name each field by hand, so a new field has to be added to the schema, the
 * row type and both functions. The schema itself is not run by these conversions.
 */
import { z } from "zod";
import { parseRecord } from "../../../../../../../shared/values.ts";

/** What became of a command that the user gave in a conversation. Times are ISO-8601 texts. */
export const CommandArtifactSchema = z.object({
  id: z.string(),
  threadId: z.string(),
  command: z.string(),
  status: z.enum(["queued", "running", "success", "noop", "failed", "rejected"]),
  /** The invocation of the action that carried it. */
  invocationId: z.string().nullable(),
  runId: z.string().nullable(),
  checkpointId: z.string().nullable(),
  coveredStartMessageId: z.string().nullable(),
  coveredEndMessageId: z.string().nullable(),
  coveredMessageCount: z.int().nullable(),
  rangeHash: z.string().nullable(),
  summary: z.string().nullable(),
  warnings: z.array(z.string()),
  failureReason: z.string().nullable(),
  metadata: z.record(z.string(), z.unknown()),
  createdAt: z.string(),
  updatedAt: z.string(),
  completedAt: z.string().nullable(),
});
/**
 * Readonly reaches only the top level: a field can't be reassigned, but the warnings array and the
 * metadata object behind it can still be changed.
 */
export type CommandArtifact = Readonly<z.output<typeof CommandArtifactSchema>>;
export type CommandArtifactStatus = CommandArtifact["status"];

export interface CommandArtifactRow {
  readonly id: string;
  readonly thread_id: string;
  readonly command: string;
  readonly status: CommandArtifactStatus;
  readonly invocation_id: string | null;
  readonly run_id: string | null;
  readonly checkpoint_id: string | null;
  readonly covered_start_message_id: string | null;
  readonly covered_end_message_id: string | null;
  readonly covered_message_count: number | null;
  readonly range_hash: string | null;
  readonly summary: string | null;
  /**
   * A list of strings as JSON text, "[]" when there are none.
   */
  readonly warnings: string;
  readonly failure_reason: string | null;
  /**
   * A JSON object as text, "{}" when it is empty.
   */
  readonly metadata: string;
  readonly created_at: string;
  readonly updated_at: string;
  readonly completed_at: string | null;
}

/**
 * The warnings text must be valid JSON, since JSON.parse throws otherwise and the row can't be
 * read. Metadata is more lenient: where parseRecord gives null or undefined, the artifact gets an
 * empty object.
 */
export function toCommandArtifact(row: CommandArtifactRow): CommandArtifact {
  return {
    id: row.id,
    threadId: row.thread_id,
    command: row.command,
    status: row.status,
    invocationId: row.invocation_id,
    runId: row.run_id,
    checkpointId: row.checkpoint_id,
    coveredStartMessageId: row.covered_start_message_id,
    coveredEndMessageId: row.covered_end_message_id,
    coveredMessageCount: row.covered_message_count,
    rangeHash: row.range_hash,
    summary: row.summary,
    warnings: JSON.parse(row.warnings),
    failureReason: row.failure_reason,
    metadata: parseRecord(row.metadata) ?? {},
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    completedAt: row.completed_at,
  };
}

/**
 * Undoes toCommandArtifact. JSON.stringify drops keys whose value is undefined, so metadata of {
 * a: undefined } is stored as "{}", and it throws on a bigint or a circular value.
 */
export function toCommandArtifactRow(artifact: CommandArtifact): CommandArtifactRow {
  return {
    id: artifact.id,
    thread_id: artifact.threadId,
    command: artifact.command,
    status: artifact.status,
    invocation_id: artifact.invocationId,
    run_id: artifact.runId,
    checkpoint_id: artifact.checkpointId,
    covered_start_message_id: artifact.coveredStartMessageId,
    covered_end_message_id: artifact.coveredEndMessageId,
    covered_message_count: artifact.coveredMessageCount,
    range_hash: artifact.rangeHash,
    summary: artifact.summary,
    warnings: JSON.stringify(artifact.warnings),
    failure_reason: artifact.failureReason,
    metadata: JSON.stringify(artifact.metadata),
    created_at: artifact.createdAt,
    updated_at: artifact.updatedAt,
    completed_at: artifact.completedAt,
  };
}

/** Changes to its lists and metadata don't reach the original. */
export function cloneCommandArtifact(artifact: CommandArtifact): CommandArtifact {
  // The copies go one level deep, so an object nested inside metadata is still shared by both.
  return { ...artifact, warnings: [...artifact.warnings], metadata: { ...artifact.metadata } };
}
