/*
 * Stands in place of the results when a search has none, and offers only steps that could change
 * that. Filters can be dropped, signs and operators can be taken out of the text, and a link to
 * the settings appears while searching by meaning isn't enabled.
 */
import { SearchX } from "lucide-react";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { EmptyState } from "../primitives/empty-state.tsx";
import { featureFlags } from "../queries/feature-flags.ts";
import { MeaningSettingsLink } from "./meaning-lack-note.tsx";
import { changeSearch, isNarrowed, type SearchParams, searchEverywhere } from "./search-route.ts";
import { ATTACHED_FILES } from "./search-text.ts";
import type { Search } from "./search-vault.ts";

interface NothingFoundProps {
  readonly search: Search;
  readonly params: SearchParams;
}

const SIGNS = /[^\p{L}\p{M}\p{N}\s'’@.-]+/gu;
/**
 * Matches capitals only, so an ordinary "and" or "not" stays a word of the search.
 */
const OPERATORS = /\b(?:AND|OR|NOT)\b/g;

/** Says what could be changed. */
export function NothingFound({ search: { text, near }, params }: NothingFoundProps) {
  const isByMeaning = useStore(featureFlags)["embedding-enabled"] === true;
  const hasFilters = isNarrowed(params);
  const typed = text.replace(/\s+/g, " ");
  // Typing `"red boat" OR ship` gives `red boat ship`, which differs from what was typed, so the
  // button appears. For `red boat` both are equal and it stays away.
  const words = typed.replace(SIGNS, " ").replace(OPERATORS, " ").trim().replace(/\s+/g, " ");
  return (
    <EmptyState
      icon={SearchX}
      title="Nothing found"
      actions={
        <>
          {hasFilters && (
            <Button onClick={() => searchEverywhere({ ...params, ...(text && { q: text }) })}>
              Search all sources and times
            </Button>
          )}
          {words && words !== typed && (
            <Button onClick={() => changeSearch(params, { q: words })}>Search for the words alone</Button>
          )}
        </>
      }
    >
      <p>
        {adviceFor(hasFilters, near !== undefined)} {ATTACHED_FILES}
      </p>
      {!isByMeaning && <MeaningSettingsLink />}
    </EmptyState>
  );
}

function adviceFor(hasFilters: boolean, isNear: boolean): string {
  if (hasFilters) return "It may be in other sources, or from another time.";
  return isNear
    ? "Nothing else in your vault is similar to this."
    : "Check the spelling, or type only the beginning of a word.";
}
