import { countOf } from "../formats/numbers.ts";
import type { ResultRow } from "./result-rows.ts";
import type { HitPage } from "./search-vault.ts";

interface SearchSummaryProps {
  readonly pages: readonly HitPage[];
  readonly rows: readonly ResultRow[];
  readonly isComplete: boolean;
}

/** How much was found, and what was searched for where that isn't what was typed. */
export function SearchSummary({ pages: [first], rows, isComplete }: SearchSummaryProps) {
  if (!first) return null;
  const known = rows.reduce((sum, row) => sum + (row.kind === "more" ? row.count : 1), 0);
  const count = countOf(isComplete ? known : first.totalCount, "match", "matches");
  const notes = [...first.notes];
  // Some blocks repeat others, which is only known of those that are there.
  if (known > 0 && !first.isAnyWord) notes.unshift(isComplete ? count : `About ${count}`);
  return (
    <p role="status" className="px-5 pt-1 pb-1.5 text-xs text-text-tertiary">
      {notes.join(" · ")}
    </p>
  );
}
