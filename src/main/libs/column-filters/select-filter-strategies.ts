import { toList, toText } from "./cell-readers.ts";
import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

export interface SelectFilter {
  readonly operator?: string;
  readonly value?: string;
}

export interface MultiSelectFilter {
  readonly operator?: string;
  readonly values?: readonly unknown[];
}

export const selectFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: SelectFilter | null): boolean {
    const wanted = toText(filter?.value);
    if (wanted === "") return true;
    const cell = toText(value);
    switch (filter?.operator) {
      case "notEquals":
        return cell !== wanted;
      case "includes":
        return cell.includes(wanted);
      case "excludes":
        return !cell.includes(wanted);
      default:
        return cell === wanted;
    }
  },
};

export const multiSelectFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: MultiSelectFilter | null): boolean {
    const values = filter?.values;
    if (!Array.isArray(values) || values.length === 0) return true;
    const cell = toList(value);
    const isInCell = (each: unknown) => cell.includes(each);
    switch (filter?.operator) {
      case "excludes":
        return !values.some(isInCell);
      case "exact":
        return cell.length === values.length && cell.every((each) => values.includes(each));
      case "some":
        return values.some(isInCell);
      default:
        return values.every(isInCell);
    }
  },
};
