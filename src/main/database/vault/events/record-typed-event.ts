/*
 * Turns the outcome of an import, update or reparse into the typed row of its event and writes it.
 * buildTypedEventRow picks the shape of the row by the event type, and recordTypedEvent then picks
 * the insert function by the fields that the row has. The builders share the columns that tie the
 * row to its event, datastore and package, together with a JSON text of metadata. Building touches
 * no database, so a row can be made without being written.
 */
import { basename } from "node:path";
import type { EntryChanges } from "../../../../../shared/imports/entry-changes.ts";
import type { NotedLeftOut } from "../../../../../shared/imports/evaluation-report.ts";
import type { MissingParts } from "../../../../../shared/imports/import-statistics.ts";
import type { ImportEventRow, ReparseEventRow, UpdateEventRow } from "./event-rows.ts";
import {
  type EventLogClient,
  insertImportEvent,
  insertReparseEvent,
  insertUpdateEvent,
} from "./event-writers.ts";

/** What the record of an import's event needs to know of the import. */
export interface TypedEventContext {
  readonly importId: string;
  /**
   * The eventId has to be that of the base row written before. An eventSequence that is null or
   * left out means that the event has no package.
   */
  readonly refs: {
    readonly eventId: number;
    readonly datastoreId: number;
    readonly datastoreGuid: string;
    readonly datastoreName?: string;
    readonly eventSequence?: number | null;
    readonly eventType?: string;
  };
  readonly executionContext: { readonly vaultId?: string; readonly vaultPath?: string };
  readonly input: {
    readonly metadata?: Readonly<Record<string, unknown>>;
    readonly datasourceName: string;
    readonly source: unknown;
  };
  readonly leftOut?: NotedLeftOut;
}

/**
 * Counts may be left out: those with a column of their own are then written as 0, and those that
 * go only into the metadata disappear from its JSON.
 */
export interface TypedEventStatistics {
  readonly datastore: {
    readonly blockCount?: number;
    readonly wordCount?: number;
    readonly charCount?: number;
  };
  readonly activity: {
    readonly blocksAdded?: number;
    readonly rootBlocksAdded?: number;
    readonly blocksModified?: number;
    readonly rootBlocksModified?: number;
    readonly blocksDeleted?: number;
    readonly rootBlocksDeleted?: number;
    readonly blocksUnchanged?: number;
    readonly rootBlocksUnchanged?: number;
    /**
     * This count and the three after it have no column and are kept in the metadata alone.
     */
    readonly actualBlocksDeleted?: number;
    readonly cascadeDeletedBlocks?: number;
    readonly actualBlockCountAfter?: number;
    readonly countIdentityResidual?: number;
  };
  readonly entries?: EntryChanges;
  readonly missingParts?: MissingParts;
}

/** Writes the row of an import's, update's or reparse's event, whose base row is already there. */
export async function recordTypedEvent(
  client: EventLogClient,
  context: TypedEventContext,
  result: TypedEventStatistics,
): Promise<void> {
  // Without this check a rewind would pass for an import, since buildTypedEventRow treats
  // unfamiliar types as imports.
  if (context.refs.eventType === "rewind") {
    throw new Error(
      "recordTypedEvent cannot record a rewind: event_rewind rows are written by RewindCoordinator " +
        "through recordRewindEvent with a real target and source-tip sequence.",
    );
  }
  const row = buildTypedEventRow(context, result);
  // The row's own fields decide. An update row also holds all fields of an import row, so
  // changedBlocks is what tells the two apart, and the import is what remains.
  if ("reparsedBlocks" in row) return insertReparseEvent(client, row);
  return "changedBlocks" in row ? insertUpdateEvent(client, row) : insertImportEvent(client, row);
}

/**
 * An event type that is neither "reparse" nor "update", or is left out, gives an import row.
 */
export function buildTypedEventRow(
  context: TypedEventContext,
  result: TypedEventStatistics,
): ImportEventRow | UpdateEventRow | ReparseEventRow {
  const { eventType } = context.refs;
  if (eventType === "reparse") return buildReparseRow(context, result);
  return eventType === "update" ? buildUpdateRow(context, result) : buildImportRow(context, result);
}

/**
 * The blocks counted as modified are the reparsed ones here; added, deleted and unchanged blocks
 * have no place in this row.
 */
function buildReparseRow(context: TypedEventContext, result: TypedEventStatistics): ReparseEventRow {
  const now = Date.now();
  return {
    ...commonColumns(context, result),
    totalBlocks: result.datastore.blockCount ?? 0,
    reparsedBlocks: result.activity.blocksModified ?? 0,
    reparsedRootBlocks: result.activity.rootBlocksModified ?? 0,
    parserErrorCount: 0,
    startedAt: now,
    completedAt: now,
    durationMs: 0,
    parserVersion: null,
    trigger: "manual",
  };
}

function buildImportRow(context: TypedEventContext, result: TypedEventStatistics): ImportEventRow {
  return {
    ...commonColumns(context, result),
    addedBlocks: result.activity.blocksAdded ?? 0,
    addedRootBlocks: result.activity.rootBlocksAdded ?? 0,
    wordCount: result.datastore.wordCount ?? 0,
    characterCount: result.datastore.charCount ?? 0,
  };
}

/**
 * Extends the import row, so added blocks and text lengths are filled in the same way. With
 * blocksAdded 2 and blocksModified 1 and no other counts, addedBlocks is 2, changedBlocks 1 and
 * deletedBlocks 0.
 */
function buildUpdateRow(context: TypedEventContext, result: TypedEventStatistics): UpdateEventRow {
  const { activity } = result;
  return {
    ...buildImportRow(context, result),
    unchangedBlocks: activity.blocksUnchanged ?? 0,
    changedBlocks: activity.blocksModified ?? 0,
    deletedBlocks: activity.blocksDeleted ?? 0,
    unchangedRootBlocks: activity.rootBlocksUnchanged ?? 0,
    changedRootBlocks: activity.rootBlocksModified ?? 0,
    deletedRootBlocks: activity.rootBlocksDeleted ?? 0,
  };
}

function commonColumns(context: TypedEventContext, result: TypedEventStatistics) {
  const { eventId, datastoreId, datastoreGuid } = context.refs;
  return {
    eventId,
    datastoreId,
    datastoreGuid,
    ...packageColumns(context),
    metadata: JSON.stringify(buildMetadata(context, result)),
  };
}

function packageColumns({ refs, executionContext }: TypedEventContext) {
  // Only null and undefined mean that there is no package; a sequence of 0 is a real one.
  const eventSequence = refs.eventSequence ?? null;
  // The three columns change together: either a sequence with a path and noPackage 0, or neither
  // of them and noPackage 1.
  if (eventSequence === null) return { eventSequence, noPackage: 1, eventPackagePath: null } as const;
  const vault = `vault://${vaultIdOf(executionContext)}`;
  // For the datastore d1 and the sequence 3 the path ends in datastores/d1/events/3/metadata.json.
  const eventPackagePath = `${vault}/datastores/${refs.datastoreGuid}/events/${eventSequence}/metadata.json`;
  return { eventSequence, noPackage: 0, eventPackagePath } as const;
}

function vaultIdOf({ vaultId, vaultPath }: TypedEventContext["executionContext"]): string {
  // The data folder bears the vault's id unless the user has chosen another one.
  const folder = basename(vaultPath ?? "");
  // An empty id counts as none. The folder /data/vault-1a then gives vault-1a, while /data/Notes,
  // or no path at all, gives plain "vault".
  return vaultId || (folder.startsWith("vault-") ? folder : "vault");
}

function buildMetadata(
  { importId, refs, input, leftOut }: TypedEventContext,
  { activity, entries, missingParts }: TypedEventStatistics,
) {
  const datastoreName = refs.datastoreName || "unnamed";
  // The caller's metadata comes first, so the fields below win over equal keys, even when their
  // value is undefined and JSON then drops the key. Only missingParts leaves a caller's key alone
  // when there is nothing to report.
  return {
    ...input.metadata,
    datastoreName,
    datasourceName: input.datasourceName,
    // Older readers look for the next three.
    csvFileName: `${importId}_${toFileName(datastoreName)}.csv`,
    sourceDomain: input.datasourceName,
    sourceUri: locationOf(input.source),
    actualBlocksDeleted: activity.actualBlocksDeleted,
    cascadeDeletedBlocks: activity.cascadeDeletedBlocks,
    actualBlockCountAfter: activity.actualBlockCountAfter,
    countIdentityResidual: activity.countIdentityResidual,
    entries,
    ...(missingParts && missingParts.count > 0 && { missingParts }),
    leftOut,
  };
}

/**
 * Letters and digits of any script stay, and each run of other characters becomes one underscore:
 * "My chats (2024)" gives "My_chats_2024_".
 */
function toFileName(name: string): string {
  return name.replace(/[^\p{L}\p{N}._-]+/gu, "_");
}

// Other fields of a source may hold what belongs in no log, such as a login.
function locationOf(source: unknown): string {
  // A plain string is taken as the location itself, and null or undefined gives an empty text.
  if (typeof source !== "object" || source === null) return String(source ?? "");
  const { path, location } = source as { path?: unknown; location?: unknown };
  // The path goes before the location, and a value that is not a string is passed over: a path of
  // 5 with the location "b" gives "b".
  return [path, location].find((place) => typeof place === "string") ?? "";
}
