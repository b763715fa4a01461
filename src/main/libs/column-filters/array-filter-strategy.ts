import { toList } from "./cell-readers.ts";
import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

export interface ArrayFilter {
  readonly mode?: string;
  readonly value?: unknown;
}

export const arrayFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: ArrayFilter | null): boolean {
    const wanted = filter?.value;
    if (!wanted) return true;
    const cell = toList(value);
    const isInCell = (each: unknown) => cell.includes(each);
    switch (filter?.mode) {
      case "excludes":
        return !isInCell(wanted);
      case "exact":
        return JSON.stringify(cell) === JSON.stringify(wanted);
      case "some":
        return toList(wanted).some(isInCell);
      case "every":
        return toList(wanted).every(isInCell);
      default:
        return isInCell(wanted);
    }
  },
};
