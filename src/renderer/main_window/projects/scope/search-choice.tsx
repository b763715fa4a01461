/*
 * Lets somebody cover whatever mentions certain words, by adding saved searches to a draft of
 * scope rules. The typed text and the rules live in `choice`, which the caller owns. Each render
 * turns the text into a rule or into nothing, and that decides whether Add can be pressed and
 * whether matches are looked up. An empty field offers earlier searches instead. The button, the
 * Enter key and the offers all end in the same `add`.
 */
import { History, X } from "lucide-react";
import { useRef } from "react";
import type { ProposedScopeRule } from "../../../../../shared/projects/scope-rule.ts";
import { countOf } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import { IconButton } from "../../primitives/icon-button.tsx";
import { SearchField } from "../../primitives/search-field.tsx";
import { listTexts, useEarlierSessions } from "../../search/earlier-searches.ts";
import { nameSearch } from "./describe-scope.ts";
import { listExamples } from "./list-examples.ts";
import { toSavedSearch } from "./saved-search.ts";
import type { ScopeChooserProps } from "./scope-chooser.tsx";
import { addSearch, isSameSearch, removeRule } from "./scope-draft.ts";
import { useMatches } from "./use-matches.ts";

/**
 * Upper limit for the earlier searches shown at once.
 */
const OFFERED = 4;
/** So many passages of each search belong to a project. */
const MOST_FOUND = 1000;

/** What is covered wherever it is, because it mentions something. */
export function SearchChoice({ choice }: ScopeChooserProps) {
  const { rules, choose, typed, type } = choice;
  const field = useRef<HTMLInputElement>(null);
  const search = toSavedSearch(typed);
  // Serves the list alone. Changes are made to the full `rules`, so that sources and excludes
  // outlast an edit here.
  const chosen = rules.filter(({ ruleType, action }) => ruleType === "saved_search" && action === "include");
  // Focus returns to the field so that the next search can be typed at once. After a click on an
  // offer it would otherwise be lost, as a chosen offer is no longer listed and its button goes
  // away.
  const add = (rule: ProposedScopeRule) => {
    choose(addSearch(rules, rule));
    type("");
    field.current?.focus();
  };
  // `?? []` makes `flatMap` skip the texts that give no search.
  const earlier = listTexts(useEarlierSessions()).flatMap((text) => toSavedSearch(text) ?? []);
  // Filtered before it is cut to `OFFERED`, so later ones move up: of five earlier searches with
  // one already chosen, four are still offered.
  const offered = earlier.filter((found) => !chosen.some((rule) => isSameSearch(rule, found)));
  return (
    <section aria-label="Searches">
      <h3 className="font-medium">Searches</h3>
      <p className="mt-0.5 mb-2 text-text-tertiary">Whatever mentions something, in any source.</p>
      {chosen.length > 0 && (
        <ul className="mb-2 flex flex-wrap gap-1.5">
          {chosen.map((rule) => (
            <li
              key={rule.targetId}
              className="flex max-w-full items-center gap-1.5 rounded-md bg-surface-2 pl-2.5"
            >
              <span className="min-w-0 truncate">“{nameSearch(rule)}”</span>
              <IconButton
                icon={X}
                label={`Leave out “${nameSearch(rule)}”`}
                onClick={() => choose(removeRule(rules, rule))}
              />
            </li>
          ))}
        </ul>
      )}
      <div className="flex gap-2">
        <SearchField
          ref={field}
          label="Words to look for"
          placeholder="Words, or a “phrase”"
          className="min-w-0 flex-1"
          value={typed}
          onChange={type}
          onKeyDown={(event) => {
            // In a blank field Enter keeps its usual effect, such as submitting a surrounding
            // form. With text in it that effect is stopped even if the text gives no search, so
            // that nobody submits by accident while typing one.
            if (event.key !== "Enter" || !typed.trim()) return;
            event.preventDefault();
            if (search) add(search);
          }}
        />
        <Button disabled={!search} onClick={() => search && add(search)}>
          Add
        </Button>
      </div>
      <div role="status" className="mt-1.5 min-h-5 text-text-tertiary">
        {search && <Matches text={typed.trim()} />}
        {!typed && offered.length > 0 && <Offered searches={offered.slice(0, OFFERED)} onChoose={add} />}
      </div>
    </section>
  );
}

/**
 * The caller cuts the list to its limit; each search is handed back whole, ready to be added as a
 * rule.
 */
interface OfferedProps {
  readonly searches: readonly ProposedScopeRule[];
  readonly onChoose: (search: ProposedScopeRule) => void;
}

/** What somebody has searched for lately. */
const Offered = ({ searches, onChoose }: OfferedProps) => (
  <div className="-ml-2.5 flex flex-wrap items-center">
    {searches.map((search) => (
      <Button
        key={search.targetId}
        kind="quiet"
        size="small"
        icon={History}
        className="max-w-full"
        aria-label={`Add “${nameSearch(search)}”`}
        onClick={() => onChoose(search)}
      >
        <span className="truncate">{nameSearch(search)}</span>
      </Button>
    ))}
  </div>
);

/**
 * Puts the answer of `useMatches` into one sentence for the status line, trying the cases from no
 * answer to an ordinary count.
 */
function Matches({ text }: { readonly text: string }) {
  const { data } = useMatches(text);
  // Also stands while the query waits for the sources and for what is closed to the assistant.
  if (!data) return "Searching…";
  const { count, titles } = data;
  if (count === 0) return "Nothing mentions this now. What comes later will count.";
  // Exactly 1000 passages still get the sentence with examples; from 1001 on comes the advice to
  // narrow the search.
  if (count > MOST_FOUND) {
    return `${countOf(count, "passage")} mention this. A project takes ${countOf(MOST_FOUND, "passage")} of a search: more words narrow it.`;
  }
  // `titles` holds at most three names here, without repeats.
  return `${countOf(count, "passage")}, such as in ${listExamples(titles)}`;
}
