/*
 * Builds the SQL that counts and pages a vault's events, and turns the rows into events for the
 * feed. Count and page use the same joins and the same condition, so that the total speaks of the
 * same rows as the pages. Nothing runs here: the caller compiles both statements against its
 * connection and maps each row, which reads names and entry changes out of stored JSON before the
 * summary is written.
 */
import { type RawBuilder, sql } from "kysely";
import { z } from "zod";
import { EntryChangesSchema } from "../../../../../shared/imports/entry-changes.ts";
import type { ActivityFeedEvent, ActivityFeedRequest } from "./dashboard-records.ts";
import { generateEventSummary } from "./generate-event-summary.ts";

type Filters = ActivityFeedRequest["filters"];
type Page = NonNullable<ActivityFeedRequest["pagination"]>;

/**
 * The three omitted fields aren't columns: they are worked out from the JSON texts once a row has
 * been read.
 */
interface FeedRow extends Omit<ActivityFeedEvent, "datasourceName" | "entries" | "summary"> {
  readonly metadata: string | null;
  /** The JSON texts that the event's own records carry, in the order in which they count. */
  readonly recordMetadata: string;
}

/** An event has one record of its kind. Where old vaults hold several, the first that knows a value counts. */
const RECORDS = sql`event JOIN event_type ON event_type._id = event.type
  LEFT JOIN event_import ON event_import.event_id = event._id
  LEFT JOIN event_update ON event_update.event_id = event._id
  LEFT JOIN event_delete ON event_delete.event_id = event._id
  LEFT JOIN event_reparse ON event_reparse.event_id = event._id
  LEFT JOIN event_export ON event_export.event_id = event._id
  LEFT JOIN event_rehydration ON event_rehydration.event_id = event._id`;

/**
 * A join that finds nothing leaves null, so this picks the id from the record that exists. A
 * rehydration adds none and keeps null.
 */
const DATASTORE = sql`coalesce(event_import.datastore, event_update.datastore, event_delete.datastore,
  event_reparse.datastore, event_export.datastore)`;

/**
 * An empty text isn't null and would end the coalesce early, hence the nullif around each.
 */
const DATASTORE_GUID = sql`coalesce(nullif(event_import.datastore_guid, ''), nullif(event_update.datastore_guid, ''),
  nullif(event_delete.datastore_guid, ''), nullif(event_reparse.datastore_guid, ''),
  nullif(event_export.datastore_guid, ''))`;

/**
 * A joined event_id is null just where no record was found. An event with neither metadata nor one
 * of these records, such as a bare rewind, stays out of count and page.
 */
const HAS_CONTENT = sql`(event.metadata IS NOT NULL OR coalesce(event_import.event_id, event_update.event_id,
  event_delete.event_id, event_reparse.event_id, event_export.event_id, event_rehydration.event_id) IS NOT NULL)`;

export function countMatchingEvents(filters: Filters): RawBuilder<{ totalCount: number }> {
  return sql`SELECT count(*) AS totalCount FROM ${RECORDS} WHERE ${conditionOf(filters)}`;
}

/** The newest events first. */
export function readFeedPage(filters: Filters, { limit, offset }: Page): RawBuilder<FeedRow> {
  // Events of the same ctime are ordered by _id too. Without that, their order could differ
  // between two pages, and one could show up twice or not at all.
  return sql`
    SELECT event._id AS id, event.guid, event_type.type, event.ctime, event.metadata,
      ${DATASTORE} AS datastoreId, datastore.name AS datastoreName,
      coalesce(${DATASTORE_GUID}, datastore.guid) AS datastoreGuid,
      coalesce(event_import.added_blocks, event_update.added_blocks, 0) AS addedBlocks,
      coalesce(event_update.changed_blocks, 0) AS changedBlocks,
      coalesce(event_update.deleted_blocks, event_delete.deleted_blocks, 0) AS deletedBlocks,
      coalesce(event_reparse.reparsed_blocks, 0) AS reparsedBlocks,
      coalesce(event_export.total_blocks, 0) AS exportedBlocks,
      coalesce(event_export.files_created, 0) AS filesCreated,
      (SELECT overall_grade FROM import_quality WHERE correlation_id = event.guid) AS grade,
      json_array(event_import.metadata, event_update.metadata, event_delete.metadata, event_reparse.metadata,
        event_export.metadata) AS recordMetadata
    FROM ${RECORDS} LEFT JOIN datastore ON datastore._id = ${DATASTORE}
    WHERE ${conditionOf(filters)}
    ORDER BY event.ctime DESC, event._id DESC LIMIT ${limit} OFFSET ${offset}`;
}

export function toFeedEvent({ metadata, recordMetadata, ...row }: FeedRow): ActivityFeedEvent {
  const notes = notesIn(recordMetadata);
  // Built before the summary, which needs the datastore's name even where only the notes still
  // know it.
  const event = {
    ...row,
    datastoreName: row.datastoreName || firstOf(notes, "datastoreName"),
    datasourceName: firstOf(notes, "datasourceName"),
    entries: notes.find(({ entries }) => entries)?.entries ?? null,
  };
  return { ...event, summary: generateEventSummary(event, metadata) };
}

function conditionOf({ eventTypes, dateRange, datastoreGuid, datastoreId }: NonNullable<Filters> = {}) {
  // Stands first, so the WHERE clause has a condition even without filters.
  const conditions = [HAS_CONTENT];
  // An empty list filters nothing.
  if (eventTypes?.length) conditions.push(sql`event_type.type IN (${sql.join(eventTypes)})`);
  if (dateRange) conditions.push(sql`event.ctime BETWEEN ${dateRange.start} AND ${dateRange.end}`);
  // The guid wins where both are given. An id of 0 still filters.
  if (datastoreGuid) conditions.push(sql`${DATASTORE_GUID} = ${datastoreGuid}`);
  else if (datastoreId !== undefined) conditions.push(sql`${DATASTORE} = ${datastoreId}`);
  return sql.join(conditions, sql` AND `);
}

/**
 * Each field catches its own failure, so a malformed entries value doesn't cost the names.
 */
const NotesSchema = z.object({
  datastoreName: z.string().optional().catch(undefined),
  datasourceName: z.string().optional().catch(undefined),
  entries: EntryChangesSchema.optional().catch(undefined),
});
type Notes = z.infer<typeof NotesSchema>;

function notesIn(recordMetadata: string): Notes[] {
  const texts: (string | null)[] = JSON.parse(recordMetadata);
  return texts.map((text) => {
    // A text that is no JSON yields empty notes for its record alone. '["{broken",null]' becomes
    // two empty objects.
    try {
      return NotesSchema.parse(JSON.parse(text ?? "{}"));
    } catch {
      return {};
    }
  });
}

function firstOf(notes: readonly Notes[], key: "datastoreName" | "datasourceName"): string | null {
  return notes.find((each) => each[key])?.[key] ?? null;
}
