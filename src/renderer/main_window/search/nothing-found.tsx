import { SearchX } from "lucide-react";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { changeSearch, type SearchParams } from "./search-route.ts";

interface NothingFoundProps {
  readonly text: string;
  readonly params: SearchParams;
}

const SIGNS = /[^\p{L}\p{M}\p{N}\s'’@.-]+/gu;
const OPERATORS = /\b(?:AND|OR|NOT)\b/g;

/** Says what could be changed. */
export function NothingFound({ text, params }: NothingFoundProps) {
  const hasFilters = Boolean(params.source || params.from || params.to);
  const typed = text.trim().replace(/\s+/g, " ");
  const words = typed.replace(SIGNS, " ").replace(OPERATORS, " ").trim().replace(/\s+/g, " ");
  return (
    <EmptyState
      icon={SearchX}
      title="Nothing found"
      actions={
        <>
          {hasFilters && (
            <Button
              onClick={() =>
                changeSearch(params, { q: text, source: undefined, from: undefined, to: undefined })
              }
            >
              Search all sources and times
            </Button>
          )}
          {words && words !== typed && (
            <Button onClick={() => changeSearch(params, { q: words })}>Search for the words alone</Button>
          )}
        </>
      }
    >
      {hasFilters
        ? "It may be in other sources, or from another time."
        : "Check the spelling, or type only the beginning of a word."}
    </EmptyState>
  );
}
