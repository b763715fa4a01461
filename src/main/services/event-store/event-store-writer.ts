/*
 * Collects event rows in memory and writes them in batches, each batch in one transaction with a
 * nested one for every row. A row that SQLite refuses is thus logged and dropped alone, while a
 * failure of the whole batch puts its rows back at the front of the buffer for the next flush. On
 * its way into the table a row's data is redacted, masked and, if too large, moved to a table of
 * its own. The summary of its operation is updated in the same transaction, so the two can't drift
 * apart through a rollback.
 */
import type Database from "better-sqlite3";
import { toJsonText } from "../../../../shared/logging/json-text.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isSqliteBusyError } from "../../core/retry/sqlite-busy-error.ts";
import { isFileFault } from "../../database/connection/file-fault.ts";
import { withBusyTimeout } from "../../database/with-busy-timeout.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { RedactorRegistry } from "../action-registry/redactor-registry.ts";
import { isInline, toBlobStub, toTruncatedEventData } from "./event-payload.ts";
import type { EventStoreRow } from "./event-store-row.ts";
import { OperationsProjection } from "./operations-projection.ts";

const INSERT_EVENT = `
  INSERT INTO events (id, timestamp, type, version, correlation, causation, source, actor, interface, vault_id,
    severity, summary, data, refs, duration_ms, tags)
  VALUES (@id, @timestamp, @type, @version, @correlation, @causation, @source, @actor, @interface, @vault_id,
    @severity, @summary, @data, @refs, @duration_ms, @tags)`;
const INSERT_BLOB = `
  INSERT INTO event_blobs (event_seq, payload, mime, original_size) VALUES (?, ?, 'application/json', ?)`;
const REPLACE_DATA = "UPDATE events SET data = ? WHERE seq = ?";

/** Nobody knows an event's number before it is stored. */
const UNKNOWN_SEQ = -1;

/**
 * The text is the redacted and masked payload as it goes into the blob; the record is what the
 * stub's short fields are taken from.
 */
interface LargePayload {
  readonly payload: PlainRecord;
  readonly json: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.event-store.writer");

/** Stores events in the order in which they come, each once, with their operations. The connection is not its own. */
export class EventStoreWriter {
  readonly #connection: Database.Database;
  readonly #redactors: RedactorRegistry | undefined;
  /**
   * Told of each flush that fails as a whole, a busy database included, but not of dropped rows or
   * failed direct inserts.
   */
  readonly #onFileFault: ((error: unknown) => void) | undefined;
  readonly #insertEvent: Database.Statement;
  /**
   * Undefined where the blob table doesn't exist; large payloads are then truncated.
   */
  readonly #insertBlob: Database.Statement | undefined;
  readonly #replaceData: Database.Statement;
  readonly #operations: OperationsProjection;
  readonly #writeBatch: Database.Transaction<(rows: readonly EventStoreRow[]) => void>;
  readonly #writeRow: Database.Transaction<(row: EventStoreRow) => void>;
  #pending: EventStoreRow[] = [];
  /**
   * Set by the first reported failure and cleared by the next successful flush, so a lasting fault
   * is logged as an error once.
   */
  #isFailing = false;
  #isClosed = false;

  constructor(
    connection: Database.Database,
    redactors?: RedactorRegistry,
    onFileFault?: (error: unknown) => void,
  ) {
    this.#connection = connection;
    this.#redactors = redactors;
    this.#onFileFault = onFileFault;
    this.#insertEvent = connection.prepare(INSERT_EVENT);
    this.#insertBlob = prepareIfPossible(connection, INSERT_BLOB);
    this.#replaceData = connection.prepare(REPLACE_DATA);
    this.#operations = new OperationsProjection(connection);
    // Called within this transaction, the row's own transaction becomes a savepoint. Its failure
    // undoes that row's event, blob and operation, and leaves the rows before it in place.
    this.#writeBatch = connection.transaction((rows) => {
      for (const row of rows) this.#writeOrDrop(row);
    });
    this.#writeRow = connection.transaction((row) => this.#writeEvent(row));
  }

  get pendingCount(): number {
    return this.#pending.length;
  }

  isConnectionOpen(): boolean {
    return !this.#isClosed && this.#connection.open;
  }

  buffer(row: EventStoreRow): void {
    this.#pending.push(row);
  }

  /** Writes all that is buffered. What can't be written now stays for the next time. */
  flush({ mayWait = false } = {}): void {
    const batch = this.#pending;
    if (batch.length === 0) return;
    const count = batch.length;
    if (!this.isConnectionOpen()) {
      logger.warn("EventStoreWriter: flush skipped — connection closed; retaining buffered events", {
        count,
      });
      return;
    }
    // The buffer is replaced before writing, so a row added meanwhile lands in the new list and
    // isn't mistaken for a written one.
    this.#pending = [];
    try {
      // The connection would wait seconds for another program's lock, and the whole application with it.
      if (mayWait) this.#writeBatch.immediate(batch);
      else withBusyTimeout(this.#connection, 0, () => this.#writeBatch.immediate(batch));
      this.#isFailing = false;
    } catch (error) {
      // The failed rows go first to keep the order: with a and b in the batch and c added
      // meanwhile, the next flush writes a, b, c.
      this.#pending = [...batch, ...this.#pending];
      this.#reportDelay(error, count);
      this.#onFileFault?.(error);
    }
  }

  /** Gives what is buffered away, to be written elsewhere. */
  takePending(): EventStoreRow[] {
    return this.#pending.splice(0);
  }

  /** Writes one event at once, before all that is buffered. */
  insertEvent(row: EventStoreRow): void {
    // Unlike a flush, this keeps nothing: on a closed connection or after an error the event is
    // logged and lost.
    if (!this.isConnectionOpen()) {
      logger.warn("EventStoreWriter: insertEvent skipped — connection closed", { type: row.type });
      return;
    }
    try {
      this.#writeRow.immediate(row);
    } catch (error) {
      logger.error("EventStoreWriter: insertEvent failed", { error: messageOf(error) });
    }
  }

  close(): void {
    if (this.#isClosed) return;
    // The last attempt may wait for a lock. It has to come before the closed flag is set, since a
    // flush does nothing once that is true.
    this.flush({ mayWait: true });
    this.#isClosed = true;
    const count = this.#pending.length;
    if (count > 0) logger.error("EventStoreWriter: closed with events that could not be written", { count });
  }

  // A full disk can last for hours, with ten attempts a second.
  #reportDelay(error: unknown, count: number): void {
    if (!this.#connection.open) {
      logger.warn(
        "EventStoreWriter: flush aborted — connection closed mid-flush; retaining buffered events",
        { count },
      );
    } else if (isSqliteBusyError(error)) {
      // A lock is expected to pass, so it is no error and leaves the failure flag as it was.
      logger.debug("EventStoreWriter: flush put off — database busy; retaining buffered events", { count });
    } else if (!this.#isFailing) {
      this.#isFailing = true;
      logger.error("EventStoreWriter: flush failed; retaining buffered events", { error, count });
    }
  }

  #writeOrDrop(row: EventStoreRow): void {
    try {
      this.#writeRow(row);
    } catch (error) {
      // Some errors make SQLite roll back the whole transaction. Going on would commit the later
      // rows one by one while the earlier ones are gone, so the error is passed on and the whole
      // batch is tried again.
      if (isFileFault(error) || !this.#connection.inTransaction) throw error;
      const { stack } = error as Error;
      const { id, type } = row;
      logger.error("EventStoreWriter: flush failed", { error: messageOf(error), stack, count: 1, id, type });
    }
  }

  #writeEvent(row: EventStoreRow): void {
    const { data, blob } = this.#prepareData(row);
    const summary = this.#redactors?.redactSummaryForEvent(row.type, row.summary) ?? row.summary;
    const event = toColumns({
      ...row,
      version: row.version ?? 1,
      severity: row.severity ?? "info",
      summary: maskSecrets(summary),
      data,
    });
    // better-sqlite3 may give the row id as a bigint, hence the conversion.
    const seq = Number(this.#insertEvent.run(event).lastInsertRowid);
    const stored = blob ? { ...event, data: this.#storeBlob(blob, seq) } : event;
    this.#projectOperation(stored);
  }

  #prepareData({ type, data, refs }: EventStoreRow): { data: string | null; blob?: LargePayload } {
    if (!data) return { data };
    const actionId = parseRecord(refs)?.actionId as string | undefined;
    const original = parseJson(data);
    // Without a redactor, or when it returns nothing, the original payload is used. Masking then
    // works on the JSON text, so it applies in either case.
    const payload = this.#redactors?.applyForEvent({ actionId, eventType: type, data: original }) ?? original;
    const json = maskSecrets(JSON.stringify(payload));
    // Stubs are made from records, so a list or a plain text stays in the row whatever its length.
    if (!isRecord(payload) || isInline(json)) return { data: json };
    if (!this.#insertBlob) return { data: toTruncatedEventData(payload, json) };
    // The row is first inserted with a provisional stub, because the blob needs the number that
    // only the insert yields.
    return { data: toBlobStub(payload, json, UNKNOWN_SEQ), blob: { payload, json } };
  }

  /**
   * Returns the final stub, so the operation is summed up from the same data as the events table
   * holds.
   */
  #storeBlob({ payload, json }: LargePayload, seq: number): string {
    // The size counts the characters of the text, not the bytes of the buffer.
    this.#insertBlob?.run(seq, Buffer.from(json), json.length);
    const stub = toBlobStub(payload, json, seq);
    this.#replaceData.run(stub, seq);
    return stub;
  }

  // An event is worth keeping even where the summary of its operation can't be.
  #projectOperation(event: EventStoreRow): void {
    try {
      this.#operations.apply(event);
    } catch (error) {
      // Swallowing the error here keeps the row's savepoint alive, and with it the event. A file
      // fault must get out, so that the batch is rolled back and kept.
      if (isFileFault(error)) throw error;
      logger.warn("EventStoreWriter: operations projection failed (non-fatal)", { error: messageOf(error) });
    }
  }
}

function prepareIfPossible(connection: Database.Database, sql: string): Database.Statement | undefined {
  try {
    // SQLite looks up the tables while preparing, so a missing one already fails here.
    return connection.prepare(sql);
  } catch {
    return undefined;
  }
}

// The indexes on the payload refuse what is no JSON.
function parseJson(data: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    // The caller serialises the result again, so a text such as no JSON is stored in quotes, as a
    // valid JSON string.
    return data;
  }
}

// Publishers fill some fields with lists or records, which SQLite can't take.
function toColumns(row: EventStoreRow): EventStoreRow {
  const columns = Object.entries(row).map(([name, value]) => [name, toColumn(value)]);
  return Object.fromEntries(columns);
}

/**
 * Strings and numbers pass unchanged, undefined becomes null, and the rest becomes JSON text: the
 * tags a and b are stored as ["a","b"].
 */
function toColumn(value: unknown): string | number | null {
  if (typeof value === "string" || typeof value === "number") return value;
  return value === undefined || value === null ? null : toJsonText(value);
}
