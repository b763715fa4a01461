import type Database from "better-sqlite3";

/** What goes on after the next start, or says itself how it ended. Whatever else was running ends with the application. */
const LASTING_TYPES = ["import", "update", "reparse", "datastore.delete", "agent.*", "inbox.*"];

const END = `
  UPDATE operations SET status = 'failed', completed_at = @now,
    data = json_patch(IIF(json_valid(data) AND json_type(data) = 'object', data, '{}'), '{"reason":"interrupted"}')
  WHERE status = 'running'
    AND NOT EXISTS (SELECT 1 FROM json_each(@lastingTypes) WHERE operations.type GLOB value)`;

/**
 * Nobody tells how work ended during which the application was closed. To be called before any of this process is recorded:
 * the times don't tell, since a clock may have been ahead.
 */
export function endInterruptedOperations(connection: Database.Database): void {
  const lastingTypes = JSON.stringify(LASTING_TYPES);
  connection.prepare(END).run({ now: Date.now(), lastingTypes });
}
