import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Table } from "@lancedb/lancedb";
import { hashOfStored } from "../semantic/short-content-hash.ts";
import type { VectorRecord } from "../vector-record.ts";
import { readShape, toRows } from "./collection-rows.ts";

/** Others who write wait meanwhile. */
const ROWS_AT_ONCE = 2_000;
const HOLDS_TEXT = "NOT regexp_like(document, '^[0-9a-f]{16}$')";
/** The upper half of a row's number is that of its file. */
const FILE_BITS = 32n;

interface StoredRow {
  readonly id: string;
  readonly blockId: string;
  readonly vaultId: string;
  readonly datastoreId?: string | null;
  readonly document: string | null;
  readonly vector: Iterable<number>;
}

/**
 * Writes rows anew with the hash of their text in its place. Those that share a file with deleted rows follow: as long as one
 * of them is left, the file stays with all texts in it. Answers whether there were any.
 */
export async function replaceSomeTexts(table: Table, path: string): Promise<boolean> {
  const inFiles = (await listFilesWithDeleted(path)).map(
    (file) => `(_rowid >= ${file << FILE_BITS} AND _rowid < ${(file + 1n) << FILE_BITS})`,
  );
  const rows: StoredRow[] = await table
    .query()
    .where([HOLDS_TEXT, ...inFiles].join(" OR "))
    .limit(ROWS_AT_ONCE)
    .toArray();
  const { namesDatastores } = await readShape(table);
  const schema = await table.schema();
  for (const [isNamed, some] of Map.groupBy(rows, ({ datastoreId }) => typeof datastoreId === "string")) {
    // Others may have a row of the same name.
    const condition = !isNamed && namesDatastores ? { where: "target.datastoreId IS NULL" } : undefined;
    // Two rows of one name would have it refuse all.
    const unique = new Map(some.map((row) => [`${row.datastoreId} ${row.id}`, toRecord(row)]));
    await table
      .mergeInsert(isNamed ? ["id", "datastoreId"] : "id")
      .whenMatchedUpdateAll(condition)
      .useIndex(false)
      .execute(toRows([...unique.values()], schema));
  }
  return rows.length > 0;
}

function toRecord({ id, blockId, vaultId, datastoreId, document, vector }: StoredRow): VectorRecord {
  return {
    id,
    embedding: [...vector],
    metadata: { blockId, vaultId, ...(typeof datastoreId === "string" && { datastoreId }) },
    ...(document !== null && { document: hashOfStored(document) }),
  };
}

/** The table notes the deleted rows of each file in one whose name begins with that file's number. */
async function listFilesWithDeleted(path: string): Promise<bigint[]> {
  const folder = join(path, "_deletions");
  const notes = existsSync(folder) ? await readdir(folder) : [];
  return [...new Set(notes.flatMap((name) => /^\d+(?=-)/.exec(name) ?? []))].map(BigInt);
}
