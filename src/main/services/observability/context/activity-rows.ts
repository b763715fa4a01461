/*
 * Reads the raw rows of one conversation's activity, oldest first: the steps of its agent runs and
 * its messages. The JSON columns are handed on as text, so parsing is left to the callers. The
 * join starts at the runs, because the conversation is matched through them, and a run without
 * steps gives no row.
 */
import type Database from "better-sqlite3";

export interface StepEventRow {
  readonly run_id: string;
  readonly step_number: number;
  readonly timestamp: string;
  /**
   * The three payload columns hold JSON as text, and each of them may be null.
   */
  readonly model_request: string | null;
  readonly model_response: string | null;
  readonly tool_results: string | null;
  readonly commit_status: string | null;
}

export interface MessageEventRow {
  readonly id: string;
  readonly role: string;
  readonly content: string;
  readonly created_at: string;
}

export function queryStepEvents(db: Database.Database, threadId: string): StepEventRow[] {
  return db
    .prepare<string, StepEventRow>(
      `SELECT step.run_id, step_number, timestamp, model_request, model_response, tool_results, commit_status
       FROM agent_runs AS run JOIN agent_steps AS step ON step.run_id = run.run_id
       WHERE thread_id = ? ORDER BY timestamp`,
    )
    .all(threadId);
}

export function queryMessageEvents(db: Database.Database, threadId: string): MessageEventRow[] {
  return db
    .prepare<string, MessageEventRow>(
      "SELECT id, role, content, created_at FROM agent_messages WHERE thread_id = ? ORDER BY created_at",
    )
    .all(threadId);
}
