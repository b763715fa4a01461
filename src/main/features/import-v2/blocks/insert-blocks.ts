import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchedWordsOf } from "../../../database/vault/searched-words-of.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { annotationColumns, insertBlockAnnotations } from "./block-annotations.ts";
import { insertBlockDates } from "./block-dates.ts";
import type { BlockPlace } from "./block-places.ts";
import { isOrphan } from "./is-orphan.ts";
import { toStructureType } from "./to-structure-type.ts";
import { recordEffect, type WriteContext } from "./write-context.ts";

const INSERT_BLOCKS = `
  INSERT INTO block (
    _id, source_uid, content, property_text, sequence, ctime, mtime, datastore, structure_type, is_boundary, is_entry,
    container, root_id, annotations_text, annotations_blocks, annotations_marks, id_path, metadata,
    searched_text
  ) VALUES `;
const BLOCK_VALUES = "(?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";

type Anchors = Readonly<Record<"containerRowId" | "rootId", number | null>> & { readonly idPath: string };

/**
 * Adds blocks, none of which hangs on another of them, and tells their places in the same order. A statement for each
 * would take three times as long: before every one, SQLite writes out what the full-text index holds back.
 */
export function insertBlocks(context: WriteContext, rows: readonly WriteBlockRow[]): BlockPlace[] {
  const { vault, typeIds } = context;
  const anchors = rows.map((row) => findAnchors(context, row));
  const formerNumbers = findFreeNumbers(vault, rows);
  const { lastInsertRowid } = vault.run(
    INSERT_BLOCKS + rows.map(() => BLOCK_VALUES).join(", "),
    ...rows.flatMap((row, index) => [
      formerNumbers.get(row.source_uid) ?? null,
      ...blockValues(context, row, anchors[index]!),
    ]),
  );
  // The new numbers of one statement follow each other without a gap.
  const lastNumber = formerNumbers.size > 0 ? findLastNumber(vault) : Number(lastInsertRowid);
  let nextNumber = lastNumber - (rows.length - formerNumbers.size) + 1;
  return rows.map((row, index) => {
    const rowId = formerNumbers.get(row.source_uid) ?? nextNumber++;
    const { rootId } = anchors[index]!;
    if (context.journal) journalInsert(context, row, rowId, anchors[index]!);
    insertBlockAnnotations(vault, typeIds, rowId, row.offset_content);
    insertBlockDates(vault, typeIds, rowId, row.additional_dates);
    return { rowId, rootId };
  });
}

/** By `source_uid`, those that blocks had before and that no other has now. */
function findFreeNumbers(
  vault: QueryConnection,
  rows: readonly WriteBlockRow[],
): ReadonlyMap<string, number> {
  const former = rows.flatMap(({ source_uid, block_primary_key: id }) =>
    id === undefined ? [] : [[source_uid, id] as const],
  );
  if (former.length === 0) return new Map();
  const sql = "SELECT _id AS id FROM block WHERE _id IN (SELECT value FROM json_each(?))";
  const taken = new Set(
    vault.all<{ id: number }>(sql, JSON.stringify(former.map(([, id]) => id))).map(({ id }) => id),
  );
  return new Map(former.filter(([, id]) => !taken.has(id)));
}

/** The highest that any block ever had. */
const findLastNumber = (vault: QueryConnection): number =>
  vault.get<{ seq: number }>("SELECT seq FROM main.sqlite_sequence WHERE name = 'block'")!.seq;

/** A block whose container the vault does not have becomes a root. */
function findAnchors({ vault, places }: WriteContext, row: WriteBlockRow): Anchors {
  const container = places.get(row.container);
  return {
    containerRowId: container?.rowId ?? null,
    rootId: resolveRootId(row.level, container),
    idPath: container && isOrphan(row) ? pathBelow(vault, container) : JSON.stringify(row.id_path),
  };
}

function blockValues({ datastoreId }: WriteContext, row: WriteBlockRow, anchors: Anchors): unknown[] {
  const { content, metadata } = row;
  const annotations = annotationColumns(row);
  const { propertyText, searchedText } = searchedWordsOf({
    content,
    annotations_text: annotations[0],
    metadata,
  });
  return [
    row.source_uid,
    content,
    propertyText,
    row.sequence,
    row.ctime,
    row.mtime,
    datastoreId,
    toStructureType(row.structure_type),
    Number(row.is_boundary),
    Number(row.is_entry),
    anchors.containerRowId,
    anchors.rootId,
    ...annotations,
    anchors.idPath,
    metadata,
    searchedText,
  ];
}

function journalInsert(
  context: WriteContext,
  row: WriteBlockRow,
  rowId: number,
  { containerRowId, rootId }: Anchors,
): void {
  const { source_uid, content, sequence, ctime, mtime } = row;
  const { datastoreId } = context;
  const structureType = toStructureType(row.structure_type);
  const isBoundary = Number(row.is_boundary);
  recordEffect(context, {
    effectType: "block_insert",
    targetId: source_uid,
    newState: {
      id: rowId,
      source_uid,
      content,
      sequence,
      ctime,
      mtime,
      datastoreId,
      structureType,
      isBoundary,
      containerRowId,
      rootId,
    },
  });
}

// The container of a block on the second level is a root, even when its own pointer wrongly names another.
function resolveRootId(level: number, container: BlockPlace | undefined): number | null {
  if (!container) return null;
  return level === 2 ? container.rowId : (container.rootId ?? container.rowId);
}

function pathBelow(vault: QueryConnection, { rowId }: BlockPlace): string {
  const sql = "SELECT json_insert(id_path, '$[#]', source_uid) AS path FROM block WHERE _id = ?";
  return vault.get<{ path: string }>(sql, rowId)!.path;
}
