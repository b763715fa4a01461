import type { StructureType } from "../../framework/structure-type.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";
import type { CsvRecord } from "../../shared/csv.ts";

/** The block that a row of a package's `blocks.csv` tells of. White space belongs to the text. */
export function csvRowToTempDbBlock(row: Partial<CsvRecord>): TempDbBlock {
  // A name made of nothing else names no block.
  const container = row.container?.trim() ? row.container : null;
  const isRoot = container === null;
  return {
    id: 0,
    source_uid: row.sourceUid ?? "",
    content: row.content ?? "",
    ctime: toInteger(row.ctime),
    mtime: toInteger(row.mtime),
    structure_type: (row.structureType || "sequence") as StructureType,
    container,
    // Older packages don't tell.
    is_boundary: toFlag(row.is_boundary, isRoot),
    is_entry: toFlag(row.is_entry, isRoot),
    sequence: toInteger(row.sequence),
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    additional_dates: row.additionalDates || "{}",
    metadata: row.metadata || "{}",
  };
}

function toInteger(text = ""): number {
  return Number.parseInt(text, 10) || 0;
}

function toFlag(text: string | undefined, otherwise: boolean): boolean {
  return text ? text === "1" : otherwise;
}
