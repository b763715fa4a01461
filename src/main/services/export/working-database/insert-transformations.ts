import type Database from "better-sqlite3";
import type { TransformationRow } from "./rows.ts";

const COLUMNS = `block_id, rule_id, rule_type, original_content, transformed_content, lossiness_level, lossiness_score,
  reversible, reversibility_level, recovery_hint, created_at`;

const INSERT = `INSERT INTO transformations (${COLUMNS}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

const COPY_UNCHANGED = `
  INSERT INTO transformations (${COLUMNS})
  SELECT _id, ?, ?, content, content, ?, ?, ?, ?, ?, ? FROM source_blocks WHERE _id BETWEEN ? AND ? ORDER BY _id`;

const SHARED_COLUMNS = [
  ...["rule_id", "rule_type", "lossiness_level", "lossiness_score"],
  ...["reversibility_level", "recovery_hint"],
] as readonly (keyof TransformationRow)[];

export function insertTransformations(raw: Database.Database, rows: readonly TransformationRow[]): void {
  const insert = raw.prepare(INSERT);
  for (const row of rows) insert.run(...toValues(row));
}

/**
 * The same for source blocks that follow each other without a gap. Most texts stay as they are, and these never leave
 * the database, which takes a quarter of the time.
 */
export function insertConsecutiveTransformations(
  raw: Database.Database,
  rows: readonly TransformationRow[],
): void {
  const insert = raw.prepare(INSERT);
  const copyUnchanged = raw.prepare(COPY_UNCHANGED);
  for (let start = 0; start < rows.length; ) {
    const first = rows[start]!;
    let end = start;
    while (end < rows.length && isUnchangedLike(first, rows[end]!)) end++;
    if (end === start) {
      insert.run(...toValues(first));
      start++;
      continue;
    }
    const [blockId, ruleId, ruleType, , , ...others] = toValues(first);
    copyUnchanged.run(ruleId, ruleType, ...others, blockId, rows[end - 1]!.block_id);
    start = end;
  }
}

function isUnchangedLike(first: TransformationRow, row: TransformationRow): boolean {
  if (row.transformed_content !== row.original_content) return false;
  return SHARED_COLUMNS.every((column) => row[column] === first[column]);
}

function toValues(row: TransformationRow): unknown[] {
  return [
    row.block_id,
    row.rule_id,
    row.rule_type,
    row.original_content,
    row.transformed_content,
    row.lossiness_level,
    row.lossiness_score,
    row.reversible ? 1 : 0,
    row.reversibility_level,
    row.recovery_hint ?? null,
    row.created_at,
  ];
}
