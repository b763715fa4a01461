import { toNumber } from "./cell-readers.ts";
import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

export interface NumberFilter {
  readonly operator?: string;
  readonly min?: number;
  readonly max?: number;
}

export const numberFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: NumberFilter | null): boolean {
    const isExclusion = filter?.operator === "excludes";
    return passes(toNumber(value), isExclusion ? { ...filter, operator: "notEquals" } : filter);
  },
};

/** Reads amounts as people write them, such as "$1,234.50". */
export const currencyFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: NumberFilter | null): boolean {
    return passes(toNumber(typeof value === "string" ? value.replace(/[^0-9.-]/g, "") : value), filter);
  },
};

function passes(cell: number, filter: NumberFilter | null | undefined): boolean {
  const { operator, min, max } = filter ?? {};
  if (min === undefined || (!min && min !== 0)) return true;
  switch (operator) {
    case "greaterThan":
      return cell > min;
    case "lessThan":
      return cell < min;
    case "greaterThanOrEqual":
      return cell >= min;
    case "lessThanOrEqual":
      return cell <= min;
    case "between":
      return cell >= min && cell <= (max ?? min);
    case "notEquals":
      return cell !== min;
    default:
      return cell === min;
  }
}
