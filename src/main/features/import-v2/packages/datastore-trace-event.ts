/*
 * Describes the events that can be recorded about a datastore folder, as one union told apart by
 * `type`. `event` builds each member by putting the shared fields ahead of its own, so the type,
 * the schema version and the time are required in all of them. Parsing looks at `type` first and
 * then checks only the fields of that member.
 */
import { z } from "zod";
import { CommitPhaseSchema } from "./commit-marker.ts";

/**
 * Matched as a literal: an event with another version fails to parse.
 */
export const DATASTORE_EVENT_SCHEMA_VERSION = "kestrune.datastore-event.v1";

/**
 * Whole numbers from 0 up. A negative duration, as from a clock put back, would be rejected.
 */
const Count = z.int().min(0);
/**
 * The prior holder of a broken lock doesn't use this but nullable strings, since an unreadable
 * lock yields no id.
 */
const ImportId = z.string().max(256);

// The order of the fields is that in the file.
const event = <Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) =>
  z.object({
    type: z.literal(type),
    schemaVersion: z.literal(DATASTORE_EVENT_SCHEMA_VERSION),
    ts: z.string(),
    ...fields,
  });

/** What can happen to the folder of a datastore. */
export const DatastoreTraceEventSchema = z.discriminatedUnion("type", [
  event("commit-completed", { importId: ImportId, eventSequence: Count, durationMs: Count.optional() }),
  event("compaction-pending", { eventSequence: Count, unchangedCount: Count, resurrectCount: Count }),
  event("compaction-completed", { eventSequence: Count, partial: z.boolean() }),
  event("reconcile-completed", { markersProcessed: Count, rolledBack: Count, rolledForward: Count }),
  event("index-rebuilt", {
    entryCount: Count,
    reason: z.enum(["integrity-failure", "reconcile", "cleanup-startup"]),
  }),
  event("invariant-violation", {
    level: z.enum(["smoke", "standard", "deep"]),
    violationCount: Count,
    firstCode: z.string().optional(),
  }),
  event("lock-acquired", { importId: ImportId, pid: Count, acquiredAt: z.string() }),
  event("lock-released", { importId: ImportId, pid: Count, heldForMs: Count }),
  event("commit-phase-advanced", { importId: ImportId, phase: CommitPhaseSchema, newEventSequence: Count }),
  event("trace-trimmed", { trimmedAt: z.string(), droppedCount: Count, keptCount: Count }),
  event("lock-stale-broken", {
    brokenAt: z.string(),
    priorHolder: z.object({
      pid: z.int().nullable(),
      importId: z.string().nullable(),
      acquiredAt: z.string().nullable(),
    }),
  }),
  event("unlink-failed", {
    at: z.string(),
    path: z.string(),
    errno: z.string(),
    errnoCode: z.string(),
    context: z.string().min(1),
  }),
]);

/**
 * Derived from the schema, so a member added there appears here too.
 */
export type DatastoreTraceEvent = z.infer<typeof DatastoreTraceEventSchema>;
