import type Database from "better-sqlite3";
import { IMPORT_CANCELLED } from "../../../../shared/imports/import-cancelled.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../shared/values.ts";
import { summarizeMemoryTelemetry } from "../../libs/import-memory-telemetry.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import { operationStepOf } from "./operation-step.ts";
import { summarizeEvent } from "./summarize-event.ts";

const COUNT = "UPDATE operations SET event_count = event_count + 1 WHERE correlation = ?";

const START = `
  INSERT INTO operations (correlation, type, status, actor, interface, vault_id, started_at, summary, data, event_count)
  VALUES (@correlation, @operationType, 'running', @actor, @interface, @vault_id, @timestamp, @summary, @data,
    (SELECT COUNT(*) FROM events WHERE correlation = @correlation))
  ON CONFLICT (correlation) DO UPDATE SET event_count = event_count + 1`;

// An import that joins another one's datastore goes on as an update. A retried chat runs again under its old correlation, and so does a file of the inbox. Once that is imported, its start
// may be that of a mere copy.
const RESTART = `
  UPDATE operations SET type = @operationType, status = 'running', actor = @actor, interface = @interface, vault_id = @vault_id,
    started_at = @timestamp, completed_at = NULL, duration_ms = NULL, summary = @summary, data = @data,
    event_count = event_count + 1
  WHERE correlation = @correlation AND (type = @operationType OR type = 'import' AND @operationType = 'update')
    AND NOT (type LIKE 'inbox.%' AND status = 'completed')`;

// The first end counts: a run that fails because it was cancelled stays cancelled. An end seldom repeats what the
// start told, such as the datastore's name.
const END = `
  UPDATE operations SET status = @status, completed_at = @timestamp, duration_ms = @duration_ms,
    vault_id = COALESCE(@vault_id, vault_id), summary = COALESCE(@summary, summary),
    data = CASE WHEN json_type(data) = 'object' AND json_type(@data) = 'object'
      THEN json_patch(data, @data) ELSE COALESCE(@data, data) END
  WHERE correlation = @correlation AND status = 'running'`;

/** Keeps one row for each operation, from the events of its correlation. */
export class OperationsProjection {
  readonly #count: Database.Statement;
  readonly #start: Database.Statement;
  readonly #restart: Database.Statement;
  readonly #end: Database.Statement;

  constructor(connection: Database.Database) {
    this.#count = connection.prepare(COUNT);
    this.#start = connection.prepare(START);
    this.#restart = connection.prepare(RESTART);
    this.#end = connection.prepare(END);
  }

  /** Takes in an event that has just been stored. */
  apply(event: EventStoreRow): void {
    const step = operationStepOf(event.type);
    if (!step) return;
    if (step.kind === "start") {
      const start = { ...event, operationType: step.operationType, data: compactTelemetry(event.data) };
      if (this.#restart.run(start).changes === 0) this.#start.run(start);
      return;
    }
    this.#count.run(event.correlation);
    if (step.kind === "count") return;
    const summary = event.summary === summarizeEvent(event.type, {}) ? null : event.summary;
    // The inbox tells of a cancelled import as of one that failed.
    const isCancelled =
      event.type === "inbox.import.failed" && parseRecord(event.data)?.reason === IMPORT_CANCELLED;
    const status = isCancelled ? "cancelled" : step.status;
    this.#end.run({ ...event, status, summary, data: compactTelemetry(event.data) });
  }
}

function compactTelemetry(json: string | null): string | null {
  if (!json?.includes('"memoryTelemetry"')) return json;
  const data = parseRecord(json);
  if (!data) return json;
  const result = isRecord(data.result) ? { result: withSummary(data.result) } : {};
  return JSON.stringify({ ...withSummary(data), ...result });
}

function withSummary(record: PlainRecord): PlainRecord {
  const memoryTelemetry = summarizeMemoryTelemetry(record.memoryTelemetry);
  return memoryTelemetry ? { ...record, memoryTelemetry } : record;
}
