import { setImmediate as letOthersWork } from "node:timers/promises";
import type { ConnectionManager } from "../../database/connection/connection-manager.ts";
import { readInThread } from "../../database/queries/read-in-thread.ts";
import { writeWithoutStalling } from "../../database/write-without-stalling.ts";

interface UpkeepRecords {
  readonly database: string;
  readonly find: string;
  readonly forget: readonly string[];
}

const KEPT_MS = 30 * 24 * 60 * 60_000;
const RECORDS_AT_ONCE = 50;

const IS_OF_UPKEEP = "IN (SELECT value FROM json_each(@taskIds))";
const fieldOf = (column: string, name: string) =>
  `CASE WHEN json_valid(${column}) THEN ${column} ->> '$.${name}' END`;
const IS_FOUND = "IN (SELECT value FROM json_each(?))";

const RECORDS: readonly UpkeepRecords[] = [
  {
    database: "actors.db",
    // The latest run of a task tells how it is doing.
    find: `
      SELECT id FROM scheduled_task_executions AS run
      WHERE success AND executed_at < @before AND scheduled_task_id ${IS_OF_UPKEEP} AND EXISTS (
        SELECT 1 FROM scheduled_task_executions AS later
        WHERE later.scheduled_task_id = run.scheduled_task_id AND later.executed_at > run.executed_at)`,
    forget: [`DELETE FROM scheduled_task_executions WHERE id ${IS_FOUND}`],
  },
  {
    database: "eventstore.db",
    find: `
      SELECT correlation AS id FROM events
      WHERE type = 'schedule.completed' AND timestamp < @before AND ${fieldOf("data", "taskId")} ${IS_OF_UPKEEP}`,
    forget: [
      `DELETE FROM events WHERE correlation ${IS_FOUND} AND type IN ('schedule.started', 'schedule.completed')`,
      `DELETE FROM operations WHERE correlation ${IS_FOUND} AND type = 'schedule'`,
    ],
  },
  {
    database: "agent-receipts.db",
    find: `
      SELECT rowid AS id FROM action_invocations
      WHERE run_id IS NULL AND surface = 'internal' AND started_at < @before
        AND error_type IS NULL AND ${fieldOf("outputs", "success")} IS NOT 0
        AND ${fieldOf("inputs", "_triggeredBy")} = 'cron' AND ${fieldOf("inputs", "_taskId")} ${IS_OF_UPKEEP}`,
    forget: [`DELETE FROM action_invocations WHERE rowid ${IS_FOUND}`],
  },
];

/**
 * Deletes what runs of these tasks have left behind, once a month has passed in which nobody had to hear of it: failures
 * stay.
 */
export async function forgetOldUpkeep(
  connections: Pick<ConnectionManager, "getConnection" | "hasConnection">,
  taskIds: readonly string[],
  signal: AbortSignal,
): Promise<void> {
  const old = { before: Date.now() - KEPT_MS, taskIds: JSON.stringify(taskIds) };
  for (const { database, find, forget } of RECORDS) {
    if (!connections.hasConnection(database)) continue;
    const connect = () => {
      signal.throwIfAborted();
      return connections.getConnection(database);
    };
    const records = await readInThread<{ id: number | string }>(connect(), find, old);
    for (let start = 0; start < records.length; start += RECORDS_AT_ONCE) {
      const ids = JSON.stringify(records.slice(start, start + RECORDS_AT_ONCE).map(({ id }) => id));
      await writeWithoutStalling(connect, (connection) => {
        for (const sql of forget) connection.run(sql, ids);
      });
      await letOthersWork();
    }
  }
}
