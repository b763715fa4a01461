import { SearchX } from "lucide-react";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { changeSearch, type SearchParams } from "./search-route.ts";

interface NothingFoundProps {
  readonly text: string;
  readonly params: SearchParams;
}

const WORDS_ONLY = /^[^"*()^]+$/;

/** Says what could be changed. */
export function NothingFound({ text, params }: NothingFoundProps) {
  const hasFilters = Boolean(params.source || params.from || params.to);
  const words = text.trim().split(/\s+/);
  const isList = words.length > 1 && WORDS_ONLY.test(text) && !/\b(AND|OR|NOT)\b/.test(text);
  return (
    <EmptyState
      icon={SearchX}
      title={`Nothing found for “${text.trim()}”`}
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
          {isList && (
            <Button onClick={() => changeSearch(params, { q: words.join(" OR ") })}>
              Search for any of the words
            </Button>
          )}
        </>
      }
    >
      {isList
        ? "No text holds all of these words. Try fewer of them, or only the beginning of a word."
        : "Check the spelling, or try only the beginning of the word."}
    </EmptyState>
  );
}
