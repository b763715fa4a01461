/*
 * Looks into the job store for a job that is running, pending or paused, through a read-only
 * connection of its own that is closed again at once.
 */
import { existsSync } from "node:fs";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.jobs");

/** Whether the application ended before its assistant did. The store need not exist. */
export function hasUnfinishedJobs(path: string): boolean {
  if (!existsSync(path)) return false;
  try {
    const database = new Database(path, { readonly: true });
    try {
      const sql = "SELECT 1 FROM assistant_jobs WHERE status IN ('running', 'pending', 'paused') LIMIT 1";
      return database.prepare(sql).get() !== undefined;
    } finally {
      database.close();
    }
  } catch (error) {
    logger.warn("It can't be told whether the assistant was interrupted", { error });
    // A store that can't be read, or has no such table yet, counts as one without unfinished jobs.
    return false;
  }
}
