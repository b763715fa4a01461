import { countOf } from "../formats/numbers.ts";
import { explainSearch } from "./explain-search.ts";
import type { ResultRow } from "./result-rows.ts";
import type { HitPage } from "./search-vault.ts";

interface SearchSummaryProps {
  readonly text: string;
  readonly pages: readonly HitPage[];
  readonly rows: readonly ResultRow[];
  /** All results are there. */
  readonly isComplete: boolean;
}

/** How much was found, and what was searched for where that isn't what was typed. */
export function SearchSummary({ text, pages, rows, isComplete }: SearchSummaryProps) {
  const [first] = pages;
  if (!first) return null;
  const known = rows.reduce((sum, row) => sum + (row.kind === "more" ? row.count : 1), 0);
  const count = countOf(isComplete ? known : first.totalCount, "match", "matches");
  return (
    <div role="status" className="px-5 pt-1 pb-1.5 text-xs text-text-tertiary">
      {/* Some blocks repeat others, which is only known of those that are there. */}
      {known > 0 && <p>{isComplete ? count : `About ${count}`}</p>}
      {explainSearch(text, first.changes).map((note) => (
        <p key={note}>{note}</p>
      ))}
    </div>
  );
}
