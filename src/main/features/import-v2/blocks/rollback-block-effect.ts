import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ImportEffect } from "../framework/import-effect.ts";
import { deleteBlockAnnotations, insertBlockAnnotations } from "./block-annotations.ts";
import { type BlockSnapshot, restoreBlock } from "./block-snapshot.ts";
import { searchedColumns } from "./searched-columns.ts";
import { stateOf } from "./state-of.ts";
import { TypeIdResolver } from "./type-id-resolver.ts";

type Report = (message: string) => void;

interface JournaledUpdate {
  readonly id?: number;
  readonly changes?: readonly { readonly property: string; readonly oldValue: unknown }[];
}

const COLUMNS = new Map([
  ["source_uid", "source_uid"],
  ["content", "content"],
  ["mtime", "mtime"],
  ["ctime", "ctime"],
  ["sequence", "sequence"],
  ["container", "container"],
  ["root_id", "root_id"],
  ["rootId", "root_id"],
  ["id_path", "id_path"],
  ["idPath", "id_path"],
  ["structure_type", "structure_type"],
  ["structureType", "structure_type"],
  ["annotations_text", "annotations_text"],
  ["annotationsText", "annotations_text"],
  ["annotations_blocks", "annotations_blocks"],
  ["annotationsBlocks", "annotations_blocks"],
  ["annotations_marks", "annotations_marks"],
  ["annotationsMarks", "annotations_marks"],
  ["metadata", "metadata"],
]);

const ROLLBACKS = new Map<string, typeof rollbackBlockEffect>([
  ["block_insert", rollbackBlockInsert],
  ["block_update", rollbackBlockUpdate],
  ["block_delete", rollbackBlockDelete],
]);

/** Undoes what an import did to a block. */
export function rollbackBlockEffect(effect: ImportEffect, vault: QueryConnection, report: Report): void {
  const rollback = ROLLBACKS.get(effect.effectType);
  if (!rollback) throw new Error(`Unknown block effect type: ${effect.effectType}`);
  rollback(effect, vault, report);
}

function rollbackBlockInsert(effect: ImportEffect, vault: QueryConnection, report: Report): void {
  const { id } = stateOf(effect, "newState");
  if (!id) throw new Error(`Cannot rollback block_insert without block ID: ${effect.targetId}`);
  vault.run("DELETE FROM block WHERE _id = ?", id);
  report(`Deleted block ${id} (insert rollback)`);
}

function rollbackBlockUpdate(effect: ImportEffect, vault: QueryConnection, report: Report): void {
  const { id, changes = [] }: JournaledUpdate = stateOf(effect, "previousState");
  if (!id) throw new Error(`Cannot rollback block_update without block ID: ${effect.targetId}`);
  const restored: Record<string, unknown> = {};
  for (const { property, oldValue } of changes) {
    const column = COLUMNS.get(property);
    if (column === "container") restored.container = resolveContainerRowId(oldValue, id, vault);
    else if (column) restored[column] = oldValue;
  }
  const { length } = Object.keys(restored);
  if (length === 0) return;
  const stored = { ...restored, ...searchedColumns(vault, id, restored) };
  const assignments = Object.keys(stored).map((column) => `${column} = ?`);
  vault.run(`UPDATE block SET ${assignments.join(", ")} WHERE _id = ?`, ...Object.values(stored), id);
  restoreAnnotationTypes(restored, id, vault);
  report(`Restored block ${id} (update rollback, ${length} fields)`);
}

/** What filters read follows the restored columns. */
function restoreAnnotationTypes(restored: Record<string, unknown>, id: number, vault: QueryConnection): void {
  const { annotations_blocks: blocks, annotations_marks: marks } = restored;
  if (typeof blocks === "string" && typeof marks === "string") {
    deleteBlockAnnotations(vault, id);
    const content = { text: "", blocks: JSON.parse(blocks), marks: JSON.parse(marks) };
    insertBlockAnnotations(vault, new TypeIdResolver(), id, content);
  }
}

function rollbackBlockDelete(effect: ImportEffect, vault: QueryConnection, report: Report): void {
  const snapshot = stateOf(effect, "previousState") as unknown as BlockSnapshot;
  const container = resolveContainerRowId(snapshot.container, snapshot.id, vault, snapshot.datastore);
  restoreBlock(vault, snapshot, container);
  report(`Re-inserted block ${snapshot.id} (delete rollback)`);
}

/** The journal names containers by `source_uid`, or by row when the database deleted them together. */
function resolveContainerRowId(
  container: unknown,
  rowId: number,
  vault: QueryConnection,
  datastore?: number,
): number | null {
  if (container === null || container === undefined) return null;
  if (typeof container === "number") return container;
  if (typeof container !== "string") {
    throw new Error(
      `Cannot restore container for block ${rowId}: unsupported journaled value type ${typeof container}`,
    );
  }
  const found = vault.get<{ _id: number }>(
    `SELECT _id FROM block WHERE source_uid = ?
       AND datastore = coalesce(?, (SELECT datastore FROM block WHERE _id = ?)) ORDER BY _id LIMIT 1`,
    container,
    datastore ?? null,
    rowId,
  );
  if (found) return found._id;
  throw new Error(
    `Cannot restore container for block ${rowId}: parent source_uid "${container}" not found in datastore`,
  );
}
