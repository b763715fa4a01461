import { Search, X } from "lucide-react";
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
import { addSearch, removeRule } from "./scope-draft.ts";
import { useMatches } from "./use-matches.ts";

const OFFERED = 4;
/** So many passages of each search belong to a project. */
const MOST_FOUND = 1000;

/** What is covered wherever it is, because it mentions something. */
export function SearchChoice({ choice }: ScopeChooserProps) {
  const { rules, choose, typed, type } = choice;
  const search = toSavedSearch(typed);
  const chosen = rules.filter(({ ruleType, action }) => ruleType === "saved_search" && action === "include");
  const add = (rule: ProposedScopeRule) => {
    choose(addSearch(rules, rule));
    type("");
  };
  const earlier = listTexts(useEarlierSessions()).flatMap((text) => toSavedSearch(text) ?? []);
  const offered = earlier.filter(({ targetId }) => !chosen.some((rule) => rule.targetId === targetId));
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
          label="Words to look for"
          placeholder="Words, or a “phrase”"
          className="min-w-0 flex-1"
          value={typed}
          onChange={type}
          onKeyDown={(event) => {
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
        {!search && typed.trim() && "Words need three letters or more."}
      </div>
      {!typed && offered.length > 0 && (
        <div className="-ml-2.5 flex flex-wrap items-center">
          {offered.slice(0, OFFERED).map((rule) => (
            <Button
              key={rule.targetId}
              kind="quiet"
              size="small"
              icon={Search}
              className="max-w-full"
              onClick={() => add(rule)}
            >
              <span className="truncate">{nameSearch(rule)}</span>
            </Button>
          ))}
        </div>
      )}
    </section>
  );
}

function Matches({ text }: { readonly text: string }) {
  const { data } = useMatches(text);
  if (!data) return "Searching…";
  const { count, titles } = data;
  if (count === 0) return "Nothing mentions this now. What comes later will count.";
  if (count > MOST_FOUND) {
    return `${countOf(count, "passage")} mention this. A project takes ${countOf(MOST_FOUND, "passage")} of a search: more words narrow it.`;
  }
  return `${countOf(count, "passage")}, such as in ${listExamples(titles)}`;
}
