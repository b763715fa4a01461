/*
 * Keeps a datastore's history as a file with one JSON event per line. Events are checked against a
 * schema both on the way in and on the way out. Appending and trimming take turns through the same
 * per-folder serialization, while reading doesn't wait for it. File errors end in a log warning
 * and an empty or unchanged result.
 */
import { appendFile, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { parseRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import {
  DATASTORE_EVENT_SCHEMA_VERSION,
  type DatastoreTraceEvent,
  DatastoreTraceEventSchema,
} from "./datastore-trace-event.ts";
import { schemaIssues } from "./schema-issues.ts";
import { serializeDirectoryWrite } from "./serialize-directory-write.ts";

// The trace tells people what happened to a datastore's folder. No work ever fails because of it.

const log = OTelLoggerFactory.getLogger("kestrune.datastore.event-trace");
const KEPT_LINES = 10_000;

const tracePath = (datastoreDir: string) => join(datastoreDir, ".events.log");

export async function appendDatastoreEvent(datastoreDir: string, event: DatastoreTraceEvent): Promise<void> {
  const valid = DatastoreTraceEventSchema.safeParse(event);
  if (!valid.success) {
    const issues = schemaIssues(valid.error);
    log.warn("Refusing to append malformed datastore event", { datastoreDir, issues });
    return;
  }
  // Writes the parsed data instead of the event itself, which leaves out fields that the schema
  // doesn't declare.
  const line = `${JSON.stringify(valid.data)}\n`;
  try {
    // An append between the read and the rename of a trim would be lost with the old file, so both
    // go through here.
    await serializeDirectoryWrite(datastoreDir, () =>
      appendFile(tracePath(datastoreDir), line, { mode: 0o644 }),
    );
  } catch (error) {
    const attributes = { datastoreDir, type: event.type, error: messageOf(error) };
    log.warn("Failed to append datastore event (non-fatal)", attributes);
  }
}

/** The oldest come first. Damaged lines and those of other versions are left out. */
export async function readDatastoreEvents(datastoreDir: string): Promise<DatastoreTraceEvent[]> {
  const lines = await readLines(datastoreDir, "Datastore trace unreadable — returning empty history");
  // A line that fails the schema has no `data`, and the empty array in its place vanishes in the
  // flattening.
  return lines.flatMap((line) => DatastoreTraceEventSchema.safeParse(parseRecord(line)).data ?? []);
}

export function filterEventsSince(
  events: readonly DatastoreTraceEvent[],
  sinceIsoTimestamp?: string,
): DatastoreTraceEvent[] {
  // A missing time becomes an empty text, which parses to NaN just like an unreadable one. Both
  // mean no filter.
  const since = Date.parse(sinceIsoTimestamp ?? "");
  // An event at exactly the given time is left out. So is one whose own time can't be parsed, as
  // NaN is greater than nothing.
  return Number.isNaN(since) ? [...events] : events.filter(({ ts }) => Date.parse(ts) > since);
}

export async function trimDatastoreEventTrace(datastoreDir: string, lineLimit = KEPT_LINES): Promise<void> {
  const droppedCount = await serializeDirectoryWrite(datastoreDir, () =>
    dropOldLines(datastoreDir, lineLimit),
  );
  if (droppedCount === 0) return;
  const now = new Date().toISOString();
  // Comes after the trim's turn is over, because appending takes a turn of its own. `keptCount`
  // doesn't include this new line.
  await appendDatastoreEvent(datastoreDir, {
    type: "trace-trimmed",
    schemaVersion: DATASTORE_EVENT_SCHEMA_VERSION,
    ts: now,
    trimmedAt: now,
    droppedCount,
    keptCount: lineLimit,
  });
}

async function dropOldLines(datastoreDir: string, lineLimit: number): Promise<number> {
  const lines = await readLines(datastoreDir, "Trim-on-open: trace read failed");
  // With 10,003 lines and a limit of 10,000, the first 3 go. A failed read gives no lines and so a
  // negative number, which leaves the file alone.
  const droppedCount = lines.length - lineLimit;
  if (droppedCount <= 0) return 0;
  const temporary = `${tracePath(datastoreDir)}.tmp`;
  try {
    // The new text is written in full beside the trace and then renamed over it, so a failed write
    // leaves the old trace whole.
    await writeFile(temporary, `${lines.slice(droppedCount).join("\n")}\n`);
    await rename(temporary, tracePath(datastoreDir));
    return droppedCount;
  } catch (error) {
    log.warn("Trim-on-open: trace write failed", { datastoreDir, error: messageOf(error) });
    await rm(temporary, { force: true }).catch(() => {});
    // Reports nothing dropped, so that no trim is noted in the trace.
    return 0;
  }
}

async function readLines(datastoreDir: string, failure: string): Promise<string[]> {
  try {
    const text = await readFile(tracePath(datastoreDir), "utf8");
    // The line end after the last event would otherwise count as one more, empty line.
    return text.split("\n").filter((line) => line !== "");
  } catch (error) {
    // A datastore without a trace yet is an ordinary case and gets no warning.
    if (!hasErrorCode(error, "ENOENT")) log.warn(failure, { datastoreDir, error: messageOf(error) });
    return [];
  }
}
