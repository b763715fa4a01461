import type { RawBuilder } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import { isDateField } from "./block-dates.ts";
import { isTimeColumn, toBlockColumn } from "./block-entity.ts";
import { buildBlockOrder } from "./block-sorts.ts";
import { toEpochMs } from "./to-epoch-ms.ts";

export interface SiblingRow {
  readonly _id: number;
  readonly container: number | null;
  readonly sequence: number;
  /** A record or its JSON text; only sorts by a date need it. */
  readonly date_fields?: unknown;
}

const SORTABLE_COLUMNS = ["content", "sequence", "ctime", "mtime", "_id"];

const { compare: compareTexts } = new Intl.Collator();

/** The sorts that a document knows, by date or column, each of them once. */
export function selectTreeSorts(sorts: readonly UiSort[]): UiSort[] {
  const known = new Map<string, UiSort>();
  for (const { field, direction } of sorts) {
    const key = isDateField(field) ? field : toBlockColumn(field);
    const isSortable = isDateField(key) || SORTABLE_COLUMNS.includes(key);
    if (isSortable && !known.has(key)) known.set(key, { field: key, direction });
  }
  return [...known.values()];
}

/** The terms of an ORDER BY for blocks in one list. */
export function buildTreeSortOrder(sorts: readonly UiSort[]): RawBuilder<unknown>[] {
  const known = selectTreeSorts(sorts);
  const isComplete = known.some(({ field }) => field === "_id");
  return buildBlockOrder(isComplete ? known : [...known, { field: "_id", direction: "asc" }]);
}

/** Compares siblings. Rows without a value come last in both directions. */
export function buildTreeRowComparator<Row extends SiblingRow>(
  sorts: readonly UiSort[],
): (row: Row, other: Row) => number {
  const known = selectTreeSorts(sorts);
  return (row, other) => {
    for (const { field, direction } of known) {
      const difference = compareValues(readValue(row, field), readValue(other, field), direction);
      if (difference !== 0) return difference;
    }
    return row.sequence - other.sequence || row._id - other._id;
  };
}

/** Each row is followed by all that lies below it. Rows that the root doesn't lead to come last. */
export function orderTreeRowsDepthFirst<Row extends SiblingRow>(
  rows: readonly Row[],
  rootId: number,
  sorts: readonly UiSort[],
): Row[] {
  const children = Map.groupBy(rows, ({ container }) => container);
  const compare = buildTreeRowComparator<Row>(sorts);
  for (const siblings of children.values()) siblings.sort((row, other) => compare(other, row));
  const ordered = new Set<Row>();
  for (const start of [...rows.filter(({ _id }) => _id === rootId), ...rows]) {
    const waiting = [start];
    for (let row = waiting.pop(); row; row = waiting.pop()) {
      if (ordered.has(row)) continue;
      ordered.add(row);
      // The last one is taken first.
      for (const child of children.get(row._id) ?? []) waiting.push(child);
    }
  }
  return [...ordered];
}

function readValue(row: SiblingRow, field: string): unknown {
  if (!isDateField(field)) {
    const value = (row as unknown as Record<string, unknown>)[field];
    return isTimeColumn(field) ? value || null : value;
  }
  const { date_fields: dates } = row;
  const record = typeof dates === "string" ? parseRecord(dates) : dates;
  return isRecord(record) ? toEpochMs(record[field]) : null;
}

function compareValues(value: unknown, other: unknown, direction: string): number {
  const isMissing = value === null || value === undefined;
  const isOtherMissing = other === null || other === undefined;
  if (isMissing || isOtherMissing) return Number(isMissing) - Number(isOtherMissing);
  const isText = typeof value === "string" || typeof other === "string";
  const difference = isText ? compareTexts(String(value), String(other)) : Number(value) - Number(other);
  return direction === "desc" ? -difference : difference;
}
