import type Database from "better-sqlite3";

/** What ends with the application. Answers and imports go on after the next start, or say themselves how they ended. */
const ENDING_TYPES = ["export", "schedule"];

const END = `
  UPDATE operations SET status = 'failed', completed_at = @now,
    data = json_patch(IIF(json_valid(data) AND json_type(data) = 'object', data, '{}'), '{"reason":"interrupted"}')
  WHERE status = 'running' AND started_at < @processStart AND type IN (SELECT value FROM json_each(@types))`;

/** Nobody tells how work ended during which the application was closed. */
export function endInterruptedOperations(connection: Database.Database, processStart: number): void {
  connection.prepare(END).run({ now: Date.now(), processStart, types: JSON.stringify(ENDING_TYPES) });
}
