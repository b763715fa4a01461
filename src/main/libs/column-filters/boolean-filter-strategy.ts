import { toText } from "./cell-readers.ts";
import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

const NO = ["", "0", "false"];

/** The filter is yes or no, alone or as its `value`. The database keeps both as numbers; an empty cell means no. */
export const booleanFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: { readonly value?: unknown } | boolean | null): boolean {
    const wanted = toText(typeof filter === "object" ? filter?.value : filter);
    return wanted === "" || isYes(wanted) === isYes(value);
  },
};

function isYes(value: unknown): boolean {
  return !NO.includes(toText(value).trim().toLowerCase());
}
