import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type StoredWords, searchedWordsOf } from "../../../database/vault/searched-words-of.ts";

const BLOCK_COLUMNS = [
  "_id",
  "source_uid",
  "content",
  "sequence",
  "ctime",
  "mtime",
  "structure_type",
  "is_boundary",
  "is_entry",
  "datastore",
  "container",
  "root_id",
  "id_path",
  "metadata",
  "annotations_text",
  "annotations_blocks",
  "annotations_marks",
];

/** What the database deletes together with a block; the first column names the block. */
const ATTACHED_COLUMNS = {
  block_dates: ["block", "type", "date_value"],
  annotation_block_index: ["block", "type"],
  annotation_mark_index: ["block", "type"],
  tag_item_block: ["block_id", "tag_id", "added_at", "source", "metadata"],
} as const;

type Row = Readonly<Record<string, unknown>>;

/** A stored block with all that it takes to bring it back. */
export interface BlockSnapshot extends Row, StoredWords {
  readonly id: number;
  readonly source_uid: string;
  readonly datastore: number;
  readonly attached: Readonly<Partial<Record<keyof typeof ATTACHED_COLUMNS, readonly Row[]>>>;
}

export function takeBlockSnapshot(vault: QueryConnection, rowId: number): BlockSnapshot {
  const { _id, ...block } = vault.get(`SELECT ${BLOCK_COLUMNS.join(", ")} FROM block WHERE _id = ?`, rowId)!;
  const attached = Object.entries(ATTACHED_COLUMNS).map(([table, columns]) => [
    table,
    vault.all(`SELECT ${columns.join(", ")} FROM ${table} WHERE ${columns[0]} = ?`, rowId),
  ]);
  return { id: _id, ...block, attached: Object.fromEntries(attached) } as unknown as BlockSnapshot;
}

/** Brings a deleted block back under its old row id, below this container. */
export function restoreBlock(
  vault: QueryConnection,
  snapshot: BlockSnapshot,
  container: number | null,
): void {
  const { propertyText: property_text, searchedText: searched_text } = searchedWordsOf(snapshot);
  const row = { ...snapshot, _id: snapshot.id, container, property_text, searched_text };
  insertRow(vault, "block", [...BLOCK_COLUMNS, "property_text", "searched_text"], row);
  for (const [table, columns] of Object.entries(ATTACHED_COLUMNS)) {
    const rows = snapshot.attached[table as keyof typeof ATTACHED_COLUMNS] ?? [];
    for (const row of rows) insertRow(vault, table, columns, row);
  }
  // They stood in for the tags that are back now.
  for (const { tag_id } of snapshot.attached.tag_item_block ?? []) {
    vault.run(
      "DELETE FROM block_tag_tombstone WHERE datastore_id = ? AND block_source_uid = ? AND tag_id = ?",
      snapshot.datastore,
      snapshot.source_uid,
      tag_id,
    );
  }
}

function insertRow(vault: QueryConnection, table: string, columns: readonly string[], row: Row): void {
  const places = columns.map(() => "?").join(", ");
  vault.run(
    `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places})`,
    ...columns.map((column) => row[column]),
  );
}
