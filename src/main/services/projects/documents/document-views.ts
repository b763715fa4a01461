import { randomUUID } from "node:crypto";
import type { DocumentRootRef, DocumentView } from "../../../../../shared/projects/project-documents.ts";
import type { Outcome, Refusal } from "../../../../../shared/projects/project-record.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { hasBlock } from "./document-blocks.ts";
import { findDocumentRoot, isUsable } from "./document-root.ts";

interface ViewRow {
  readonly _id: number;
  readonly sourceUid: string;
  readonly sequence: number;
  readonly ctime: number;
  readonly mtime: number;
  readonly metadata: string | null;
}

// The sign keeps SQLite from looking through all entries of the vault, of which each has no container.
const NAMED_VIEWS = `
  SELECT _id, source_uid AS sourceUid, sequence, ctime, mtime, metadata FROM block
  WHERE datastore = ? AND +container IS NULL
    AND iif(json_valid(metadata), json_extract(metadata, '$.type'), NULL) = 'named_view_root'
  ORDER BY sequence, _id`;

export const NO_DATASTORE: Refusal = { success: false, error: "Project datastore not found" };

/** The default document first, then the named ones in their order. */
export function listViews(vault: QueryConnection, projectId: number): DocumentView[] {
  const root = findDocumentRoot(vault, projectId);
  if (root.datastoreId === null) return [];
  const named = vault.all<ViewRow>(NAMED_VIEWS, root.datastoreId).map((row) => {
    const { name } = parseRecord(row.metadata) ?? {};
    return toView(row, typeof name === "string" && name ? name : "Untitled");
  });
  return [...describeDefaultView(vault, root), ...named];
}

export function createView(
  vault: QueryConnection,
  projectId: number,
  name: string,
  viewId = `project_view_${randomUUID()}`,
): Outcome<{ view: DocumentView }> {
  const { datastoreId } = findDocumentRoot(vault, projectId);
  if (datastoreId === null) return NO_DATASTORE;
  // It would show what the other one holds.
  if (hasBlock(vault, datastoreId, viewId)) {
    return { success: false, error: "There is already a document with this id" };
  }
  const last = vault.all<ViewRow>(NAMED_VIEWS, datastoreId).at(-1);
  const sequence = (last?.sequence ?? -1) + 1;
  const now = Date.now();
  const { lastInsertRowid } = vault.run(
    `INSERT INTO block (source_uid, content, sequence, ctime, mtime, datastore,
       annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
     VALUES (?, '', ?, ?, ?, ?, '[]', '[]', '[]', ?, ?)`,
    viewId,
    sequence,
    now,
    now,
    datastoreId,
    JSON.stringify({ type: "named_view_root", name }),
    JSON.stringify([viewId]),
  );
  vault.run("UPDATE block SET root_id = _id WHERE _id = ?", lastInsertRowid);
  const view = { id: viewId, name, isDefault: false, sequence, createdTime: now, editedTime: now };
  return { success: true, view };
}

export function renameView(vault: QueryConnection, projectId: number, viewId: string, name: string): Outcome {
  const found = findNamedView(vault, projectId, viewId, "The default document cannot be renamed");
  if (!found.success) return found;
  const { _id, metadata } = found.row;
  const renamed = JSON.stringify({ ...parseRecord(metadata), name });
  vault.run("UPDATE block SET metadata = ?, mtime = ? WHERE _id = ?", renamed, Date.now(), _id);
  return { success: true };
}

export const findDeletableView = (vault: QueryConnection, projectId: number, viewId: string) =>
  findNamedView(vault, projectId, viewId, "The default document cannot be deleted");

function findNamedView(
  vault: QueryConnection,
  projectId: number,
  viewId: string,
  refusalOfDefault: string,
): Outcome<{ row: ViewRow }> {
  const { datastoreId, rootUid } = findDocumentRoot(vault, projectId);
  if (datastoreId === null) return NO_DATASTORE;
  if (viewId === rootUid) return { success: false, error: refusalOfDefault };
  const row = vault.get<ViewRow>(
    `SELECT _id, source_uid AS sourceUid, sequence, ctime, mtime, metadata FROM block
     WHERE datastore = ? AND source_uid = ? ORDER BY _id LIMIT 1`,
    datastoreId,
    viewId,
  );
  if (!row) return { success: false, error: "Document not found" };
  const isNamed = parseRecord(row.metadata)?.type === "named_view_root";
  return isNamed ? { success: true, row } : { success: false, error: "Not a named document" };
}

function describeDefaultView(vault: QueryConnection, root: DocumentRootRef): DocumentView[] {
  if (!isUsable(root)) return [];
  const sql = "SELECT ctime, mtime FROM block WHERE _id = ?";
  const { ctime = 0, mtime = 0 } = vault.get<Pick<ViewRow, "ctime" | "mtime">>(sql, root.rootBlockId) ?? {};
  const times = { createdTime: ctime, editedTime: mtime };
  return [{ id: root.rootUid, name: "Document", isDefault: true, sequence: -1, ...times }];
}

function toView({ sourceUid, sequence, ctime, mtime }: ViewRow, name: string): DocumentView {
  return { id: sourceUid, name, isDefault: false, sequence, createdTime: ctime, editedTime: mtime };
}
