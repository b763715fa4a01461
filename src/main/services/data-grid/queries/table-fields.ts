import type { UiFilter, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import { isTimeField } from "./time-condition.ts";
import { toEpochMs } from "./to-epoch-ms.ts";
import { isTextOperator } from "./ui-filters.ts";

/** The column of each field of the window. */
type FieldMap = Readonly<Record<string, string>>;

/** The same filters by column. A field without one keeps its name, so that the query can refuse it. */
export function toColumnFilters(filters: readonly UiFilter[], fields: FieldMap): UiFilter[] {
  return filters.map((filter) => toColumnFilter(filter, fields));
}

export function toColumnFilter<Filter extends UiFilter>(filter: Filter, fields: FieldMap): Filter {
  const { field, operator, value } = filter;
  const column = columnOf(field, fields) ?? field;
  const isTime = isTimeField(column) && !isTextOperator(operator);
  return { ...filter, field: column, value: isTime ? toTime(value) : value };
}

/** The same sorts by column, without those of fields that have none. */
export function toColumnSorts(sorts: readonly UiSort[], fields: FieldMap): UiSort[] {
  return sorts.flatMap(({ field, direction }) => {
    const column = columnOf(field, fields);
    return column === undefined ? [] : [{ field: column, direction }];
  });
}

export function columnOf(field: string, fields: FieldMap): string | undefined {
  if (Object.hasOwn(fields, field)) return fields[field];
  return Object.values(fields).includes(field) ? field : undefined;
}

function toTime(value: unknown): unknown {
  return Array.isArray(value) ? value.map(toTime) : (toEpochMs(value) ?? value);
}
