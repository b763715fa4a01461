import { countOf } from "../formats/numbers.ts";
import { explainSearch } from "./explain-search.ts";
import type { ResultRow } from "./result-rows.ts";
import type { HitPage } from "./search-vault.ts";

interface SearchSummaryProps {
  /** What was searched for, as it was typed. */
  readonly text: string;
  readonly pages: readonly HitPage[];
  readonly rows: readonly ResultRow[];
  readonly isComplete: boolean;
}

/** How much was found, and what was searched for where that isn't what was typed. */
export function SearchSummary({ text, pages: [first], rows, isComplete }: SearchSummaryProps) {
  if (!first) return null;
  const known = rows.reduce((sum, row) => sum + (row.kind === "more" ? row.count : 1), 0);
  const count = countOf(isComplete ? known : first.totalCount, "match", "matches");
  // Some blocks repeat others, which is only known of those that are there.
  const notes = [isComplete ? count : `About ${count}`, ...explainSearch(text, first.changes)];
  return (
    <p role="status" className="px-5 pt-1 pb-1.5 text-xs text-text-tertiary">
      {notes.slice(known > 0 ? 0 : 1).join(" · ")}
    </p>
  );
}
