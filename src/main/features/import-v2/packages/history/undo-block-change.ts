/*
 * Turns one recorded change of a block into the single SQL statement that reverses it in
 * `new_state`, and leaves running it to the caller. An added block is deleted, a deleted one is
 * inserted again from its recorded fields, and a modified one gets its old values back. Those
 * arrive as parsed JSON, so each property has a function that brings its value to the form the
 * column holds. Unknown kinds of change and unknown properties end in a `BackwardDeltaError`.
 */
import { messageOf } from "../../../../libs/message-of.ts";
import type { PropertyChange } from "../../framework/property-change.ts";
import type { TempDbStatement } from "../../framework/temp-db-connection.ts";
import { csvRowToTempDbBlock } from "../../pipeline/rehydration/csv-row-to-temp-db-block.ts";
import type { DiffRecord } from "./diff-page.ts";
import { BackwardDeltaError } from "./reconstruction-errors.ts";

type Restore = (oldValue: unknown) => string | number | null;

/**
 * Only an empty or missing value gives way to the default; a text of spaces is kept as it is.
 */
const text =
  (whenMissing: string): Restore =>
  (value) =>
    value ? String(value) : whenMissing;
/**
 * Null, undefined and text that is no number all become 0.
 */
const number: Restore = (value) => Number(value) || 0;
/**
 * Anything but true and the number 1 gives 0.
 */
const flag: Restore = (value) => Number(value === true || value === 1);
/**
 * A blank name means no container. Any other is returned untrimmed, since spaces around a
 * `source_uid` belong to it.
 */
const name: Restore = (value) => (typeof value === "string" && value.trim() ? value : null);

/** What an import compares of a block, and how its old value comes back. */
const COMPARABLE_PROPERTIES = new Map<string, Restore>([
  ["content", text("")],
  ["mtime", number],
  ["structure_type", text("sequence")],
  ["container", name],
  ["sequence", number],
  ["is_boundary", flag],
  ["is_entry", flag],
  ["metadata", text("{}")],
]);

/**
 * The columns stand in the order of the arguments in `undoDeletion`, so both have to be changed
 * together.
 */
const INSERT_DELETED = `
  INSERT INTO new_state (source_uid, content, ctime, mtime, structure_type, is_boundary, is_entry, container, sequence,
    additional_dates, metadata)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/** What takes back in `new_state` what an event did to a block; nothing when it left the block alone. */
export function undoBlockChange(record: DiffRecord): TempDbStatement | undefined {
  const { sourceUid = "", diff_type } = record;
  switch (diff_type) {
    case "added":
      return { sql: "DELETE FROM new_state WHERE source_uid = ?", args: [sourceUid] };
    case "unchanged":
      return undefined;
    case "modified":
      return undoModification(sourceUid, parseChanges(sourceUid, record.changes));
    case "deleted":
      return undoDeletion(record);
    default:
      throw new BackwardDeltaError(`Unknown diff_type='${diff_type}' for source_uid='${sourceUid}'.`);
  }
}

function undoModification(
  sourceUid: string,
  changes: readonly PropertyChange[],
): TempDbStatement | undefined {
  // An empty list is refused, unlike a list whose entries all have equal values, which further
  // down means that there is nothing to undo.
  if (changes.length === 0) {
    throw new BackwardDeltaError(
      `Modified row for source_uid='${sourceUid}' has no property changes. A modified row must have at least one PropertyChange.`,
    );
  }
  // When a property is listed twice, the later old value replaces the earlier one. Keys and values
  // come out in the same order, which keeps the placeholders and arguments in step.
  const oldValues = new Map<string, string | number | null>();
  for (const { property, oldValue, newValue } of changes) {
    const restore = COMPARABLE_PROPERTIES.get(property);
    if (!restore) {
      const names = [...COMPARABLE_PROPERTIES.keys()].join(", ");
      throw new BackwardDeltaError(
        `Unknown property '${property}' in modified row for source_uid='${sourceUid}'. Comparable properties are: ${names}.`,
      );
    }
    // A block that was only parsed anew is listed with two empty values.
    if (oldValue !== newValue) oldValues.set(property, restore(oldValue));
  }
  if (oldValues.size === 0) return undefined;
  // Only names found in `COMPARABLE_PROPERTIES` get this far, so they can stand in the SQL text,
  // while values are passed as arguments. Old values "x" for content and true for `is_entry` give
  // `SET content = ?, is_entry = ?` with "x" and 1, followed by the `source_uid`.
  const assignments = [...oldValues.keys()].map((property) => `${property} = ?`).join(", ");
  return {
    sql: `UPDATE new_state SET ${assignments} WHERE source_uid = ?`,
    args: [...oldValues.values(), sourceUid],
  };
}

function undoDeletion(record: DiffRecord): TempDbStatement {
  // Only absent fields are refused here; an empty text is a valid old content.
  if (record.content === undefined || record.mtime === undefined) {
    throw new BackwardDeltaError(
      `Cannot resurrect deleted block source_uid='${record.sourceUid}': required old-payload fields are missing (content or mtime is undefined).`,
    );
  }
  const block = csvRowToTempDbBlock(record);
  return {
    sql: INSERT_DELETED,
    args: [
      block.source_uid,
      block.content,
      block.ctime,
      block.mtime,
      block.structure_type,
      Number(block.is_boundary),
      Number(block.is_entry),
      block.container,
      block.sequence,
      block.additional_dates,
      block.metadata,
    ],
  };
}

function parseChanges(sourceUid: string, json = ""): readonly PropertyChange[] {
  // Missing or blank text counts as no changes, which `undoModification` then refuses with its own
  // message.
  if (!json.trim()) return [];
  let changes: unknown;
  try {
    changes = JSON.parse(json);
  } catch (error) {
    const message = `Failed to parse 'changes' JSON for source_uid='${sourceUid}': ${messageOf(error)}`;
    throw new BackwardDeltaError(message, { cause: error });
  }
  // Valid JSON can still be something other than a list, such as `{}`.
  if (Array.isArray(changes)) return changes;
  throw new BackwardDeltaError(`Malformed 'changes' for source_uid='${sourceUid}': expected a JSON array.`);
}
