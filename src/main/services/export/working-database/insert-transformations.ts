/*
 * Stores what rules made of source blocks, without sending unchanged texts back to the database.
 * `joinUnchangedTexts` folds runs of unchanged rows into ranges, and `insertTransformations`
 * writes a range by copying the texts within SQLite, any other row by a plain insert. Both ways
 * share one list of columns.
 */
import type Database from "better-sqlite3";
import type { TransformationRow } from "./rows.ts";

/** Source blocks that follow each other without a gap, and whose texts stay as they are. */
export interface UnchangedTexts extends Omit<TransformationRow, "original_content" | "transformed_content"> {
  /**
   * Included in the range; equals `block_id` if the run is a single block.
   */
  readonly last_block_id: number;
}

export type PlannedTransformation = TransformationRow | UnchangedTexts;

const COLUMNS = `block_id, rule_id, rule_type, lossiness_level, lossiness_score, reversible, reversibility_level,
  recovery_hint, created_at, original_content, transformed_content`;

const INSERT = `INSERT INTO transformations (${COLUMNS}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * Takes every stored block between the two ids, so a range must not span a block that was left
 * out.
 */
const COPY_UNCHANGED = `
  INSERT INTO transformations (${COLUMNS})
  SELECT _id, ?, ?, ?, ?, ?, ?, ?, ?, content, content FROM source_blocks WHERE _id BETWEEN ? AND ? ORDER BY _id`;

/**
 * Rows must agree in these to share a range. `reversible` and `created_at` come from its first
 * row.
 */
const SHARED_COLUMNS = [
  "rule_id",
  "rule_type",
  "lossiness_level",
  "lossiness_score",
  "reversibility_level",
  "recovery_hint",
] as readonly (keyof TransformationRow)[];

/** For a page of source blocks, in its order. Most texts stay as they are, and these need not leave the database. */
export function joinUnchangedTexts(rows: readonly TransformationRow[]): PlannedTransformation[] {
  // If only block 4 of 1 to 5 was changed, this gives the range 1 to 3, row 4, and the range 5 to
  // 5.
  const joined: PlannedTransformation[] = [];
  for (let start = 0; start < rows.length; ) {
    const first = rows[start]!;
    let end = start;
    while (end < rows.length && isUnchangedLike(first, rows[end]!)) end++;
    // The first row itself was changed, so it keeps its own texts.
    if (end === start) {
      joined.push(first);
      start++;
      continue;
    }
    const { original_content: _, transformed_content: __, ...shared } = first;
    joined.push({ ...shared, last_block_id: rows[end - 1]!.block_id });
    start = end;
  }
  return joined;
}

export function insertTransformations(
  raw: Database.Database,
  planned: readonly PlannedTransformation[],
): void {
  const insert = raw.prepare(INSERT);
  const copyUnchanged = raw.prepare(COPY_UNCHANGED);
  for (const row of planned) {
    const { block_id: blockId } = row;
    const values = toValues(row);
    // Only ranges have this key, which also tells TypeScript the two kinds apart.
    if ("last_block_id" in row) copyUnchanged.run(...values, blockId, row.last_block_id);
    else insert.run(blockId, ...values, row.original_content, row.transformed_content);
  }
}

function isUnchangedLike(first: TransformationRow, row: TransformationRow): boolean {
  if (row.transformed_content !== row.original_content) return false;
  return SHARED_COLUMNS.every((column) => row[column] === first[column]);
}

/**
 * The eight values between `block_id` and the texts, in the order of `COLUMNS`.
 */
function toValues(row: PlannedTransformation): unknown[] {
  return [
    row.rule_id,
    row.rule_type,
    row.lossiness_level,
    row.lossiness_score,
    row.reversible ? 1 : 0,
    row.reversibility_level,
    row.recovery_hint ?? null,
    row.created_at,
  ];
}
