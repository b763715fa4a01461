/*
 * Turns a row's list of changed properties into column values and writes them to the stored block.
 * Old state is read first: the anchors of a moving block, then the annotations for the journal.
 * After that comes the UPDATE, and then the rows that hang on the block, namely its annotations,
 * its dates and, after a move, its descendants.
 */
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import type { BlockAnchors } from "./block-anchors.ts";
import { annotationColumns, deleteBlockAnnotations, insertBlockAnnotations } from "./block-annotations.ts";
import { deleteBlockDates, insertBlockDates } from "./block-dates.ts";
import { preserveReservedMetadataKey } from "./block-metadata.ts";
import { isOrphan } from "./is-orphan.ts";
import { reanchorDescendants } from "./reanchor-descendants.ts";
import { searchedColumns } from "./searched-columns.ts";
import { toStructureType } from "./to-structure-type.ts";
import { recordEffect, type WriteContext } from "./write-context.ts";

/**
 * Keys are column names that go into the UPDATE as text, so they must come from this code and not
 * from imported data. The values are bound.
 */
type Columns = Record<string, string | number | null>;

/** Writes what changed of a block, and takes everything below it along when it moved. */
export function updateBlock(context: WriteContext, row: WriteBlockRow): void {
  const { vault, typeIds } = context;
  const rowId = row.block_primary_key;
  if (rowId === undefined) {
    throw new Error(`Cannot update block without block_primary_key: ${row.source_uid}`);
  }
  const changed = new Set(row.changes.map(({ property }) => property));
  const columns = changedColumns(context, row, changed);
  if (Object.keys(columns).length === 0) return;

  // Read before the UPDATE, which overwrites both columns. The descendants are reanchored from
  // these old values.
  const movedFrom = changed.has("container")
    ? vault.get<BlockAnchors>("SELECT root_id, id_path FROM block WHERE _id = ?", rowId)
    : undefined;
  // Has to come before the UPDATE, since it reads the old annotations from the row itself.
  if (context.journal) journalUpdate(context, row, rowId, columns);
  const stored = { ...columns, ...searchedColumns(vault, rowId, columns) };
  const assignments = Object.keys(stored)
    .map((name) => `${name} = ?`)
    .join(", ");
  // Object.keys and Object.values share one order, so each placeholder meets its own value, and
  // the row id comes last for the WHERE.
  vault.run(`UPDATE block SET ${assignments} WHERE _id = ?`, ...Object.values(stored), rowId);

  // Asks for the column, not for a change, because offset content alone also leads to new
  // annotations.
  if ("annotations_text" in columns) {
    deleteBlockAnnotations(vault, rowId);
    insertBlockAnnotations(vault, typeIds, rowId, row.offset_content);
  }
  if (changed.has("additional_dates")) {
    deleteBlockDates(vault, rowId);
    insertBlockDates(vault, typeIds, rowId, row.additional_dates);
  }
  if (changed.has("container")) {
    const newRootId = columns.root_id as number | null;
    const { root_id: oldRootId, id_path: oldIdPath } = movedFrom ?? { root_id: null, id_path: "[]" };
    reanchorDescendants(context, row, { oldRootId, oldIdPath, newRootId });
    // Children looked up later in this write take their root from here. A null rootId makes this
    // block itself their root.
    context.places.set(row.source_uid, { rowId, rootId: newRootId });
  }
}

function changedColumns(context: WriteContext, row: WriteBlockRow, changed: ReadonlySet<string>): Columns {
  const columns: Columns = {};
  if (changed.has("content")) columns.content = row.content;
  if (changed.has("content") || row.offset_content) {
    const [text, blocks, marks] = annotationColumns(row);
    columns.annotations_text = text;
    columns.annotations_blocks = blocks;
    columns.annotations_marks = marks;
  }
  if (changed.has("ctime")) columns.ctime = row.ctime;
  if (changed.has("mtime")) columns.mtime = row.mtime;
  if (changed.has("structure_type")) columns.structure_type = toStructureType(row.structure_type);
  if (changed.has("is_boundary")) columns.is_boundary = Number(row.is_boundary);
  if (changed.has("is_entry")) columns.is_entry = Number(row.is_entry);
  if (changed.has("container")) {
    // In a circle, hanging each block on its parent would leave none that a root leads to.
    const container = isOrphan(row) ? undefined : context.places.get(row.container);
    columns.container = container?.rowId ?? null;
    // A parent without a root is the root itself. Under a parent with row id 7 and a null rootId
    // the block gets root_id 7, with rootId 3 it gets 3, and without a parent null.
    columns.root_id = container ? (container.rootId ?? container.rowId) : null;
    columns.id_path = JSON.stringify(row.id_path);
  }
  if (changed.has("sequence")) columns.sequence = row.sequence;
  if (changed.has("metadata")) {
    // The entry exists, because "changed" was built from these same changes.
    const { oldValue } = row.changes.find(({ property }) => property === "metadata")!;
    const oldMetadata = typeof oldValue === "string" ? oldValue : undefined;
    columns.metadata = preserveReservedMetadataKey(oldMetadata, row.metadata);
  }
  return columns;
}

function journalUpdate(context: WriteContext, row: WriteBlockRow, rowId: number, columns: Columns): void {
  // The annotations follow from the text and the metadata, so no change names them.
  const annotations = "annotations_text" in columns ? storedAnnotations(context, rowId) : {};
  // Each annotation column that was read gets its old value from the row and its new one from the
  // columns about to be written. If no row is found, only the listed changes are recorded.
  const changes = [
    ...row.changes,
    ...Object.entries(annotations).map(([property, oldValue]) => ({
      property,
      oldValue,
      newValue: columns[property],
    })),
  ];
  const block = { id: rowId, source_uid: row.source_uid };
  recordEffect(context, {
    effectType: "block_update",
    targetId: row.source_uid,
    previousState: { ...block, changes: changes.map(({ property, oldValue }) => ({ property, oldValue })) },
    newState: { ...block, changes: changes.map(({ property, newValue }) => ({ property, newValue })) },
  });
}

function storedAnnotations({ vault }: WriteContext, rowId: number): Columns {
  const sql = "SELECT annotations_text, annotations_blocks, annotations_marks FROM block WHERE _id = ?";
  return vault.get<Columns>(sql, rowId) ?? {};
}
