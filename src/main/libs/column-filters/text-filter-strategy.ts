import type { RE2JS } from "re2js";
import { loadRe2 } from "../load-re2.ts";
import { toText } from "./cell-readers.ts";
import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

export interface TextFilter {
  readonly text?: string;
  readonly operator?: string;
}

/** Letter case never counts. A bare text is an expression. */
export const textFilterStrategy: ColumnFilterStrategy = {
  apply(value: unknown, filter?: TextFilter | string | null): boolean {
    const { text, operator }: TextFilter =
      typeof filter === "string" ? { text: filter, operator: "regex" } : (filter ?? {});
    if (!text) return true;
    const cell = toText(value).toLowerCase();
    const wanted = toText(text).toLowerCase();
    switch (operator) {
      case "startsWith":
        return cell.startsWith(wanted);
      case "endsWith":
        return cell.endsWith(wanted);
      case "equals":
        return cell === wanted;
      case "regex":
        return compile(wanted)?.test(cell) ?? false;
      default:
        return cell.includes(wanted);
    }
  },
};

let latest: { readonly source: string; readonly pattern: RE2JS | undefined } | undefined;

// One filter goes through all rows of a table. Whatever it says, it takes no more than linear time.
function compile(source: string): RE2JS | undefined {
  if (latest?.source !== source) latest = { source, pattern: tryToCompile(source) };
  return latest.pattern;
}

function tryToCompile(source: string): RE2JS | undefined {
  try {
    return loadRe2().compile(source);
  } catch {
    return undefined;
  }
}
