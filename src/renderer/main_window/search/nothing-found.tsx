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
  const typed = text.trim();
  const words = typed.replace(SIGNS, " ").replace(OPERATORS, " ").trim().split(/\s+/);
  const isPlain = words.join(" ") === typed.replace(/\s+/g, " ");
  const searchFor = (q: string) => changeSearch(params, { q });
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
          {words.length > 1 && !isPlain && (
            <Button onClick={() => searchFor(words.join(" "))}>Search for the single words</Button>
          )}
          {words.length > 1 && isPlain && (
            <Button onClick={() => searchFor(words.join(" OR "))}>Search for any of the words</Button>
          )}
        </>
      }
    >
      {words.length > 1
        ? "Check the spelling, or leave out some of the words."
        : "Check the spelling, or type only the beginning of the word."}
    </EmptyState>
  );
}
