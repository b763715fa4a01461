/*
 * Draws one kind of source as a checkbox with its sources below it. What is ticked is derived from
 * the rules of the draft on each render. A tick goes through chooseKind or chooseSource, and the
 * new draft is handed to choose, so the component keeps no choice of its own.
 */
import { useId } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { Checkbox } from "../../primitives/checkbox.tsx";
import { DatastoreIcon } from "../../sources/datastore-icon.tsx";
import { describeEntries } from "../../sources/describe-entries.ts";
import { useEntryCounts } from "../../sources/entry-counts.ts";
import { nameAllOf } from "./name-all-of.ts";
import type { ScopeChooserProps } from "./scope-chooser.tsx";
import { chooseKind, chooseSource, coversKind, coversSource } from "./scope-draft.ts";

interface KindChoiceProps extends ScopeChooserProps {
  /** All of one kind. */
  readonly sources: readonly UiDatastore[];
  /** Those that pass the filter. */
  readonly shown: readonly UiDatastore[];
}

/** A kind as a whole, with what comes later, or only some of its sources. */
export function KindChoice({ sources, shown, choice: { rules, choose } }: KindChoiceProps) {
  const counts = useEntryCounts();
  const id = useId();
  // The list must not be empty: the first source stands for the kind in its rule and its name.
  const [first] = sources;
  const covered = sources.filter((source) => coversSource(rules, source));
  const isOpen = coversKind(rules, first!);
  // Whole needs the rule for the kind and no exception. If 3 of 3 sources are chosen one by one,
  // the box is still mixed, because a fourth that is imported later would not be covered. With the
  // rule and 1 of 3 excluded it is mixed too.
  const isWhole = isOpen && covered.length === sources.length;
  // The box of the kind works on all its sources, also those that the filter hides, while the list
  // below draws just the shown ones. The id from useId prefixes the ids in here, so that labels
  // and hint find their own box when several kinds are on the page.
  return (
    <li className="px-3 py-2">
      <div className="flex items-start gap-2.5 py-1">
        <Checkbox
          id={id}
          aria-describedby={`${id}-hint`}
          className="mt-0.5"
          checked={isWhole || (covered.length > 0 && "mixed")}
          onChange={(isChosen) => choose(chooseKind(rules, sources, isChosen))}
        />
        <label htmlFor={id} className="min-w-0 flex-1 font-medium first-letter:uppercase">
          {nameAllOf(first!.datasourceName)}
        </label>
        <span id={`${id}-hint`} className="text-text-tertiary">
          {covered.length > 0 && !isOpen ? "only some" : "and what comes later"}
        </span>
      </div>
      <ul className="pl-6.5">
        {shown.map((source) => (
          <li key={source.guid} className="flex items-center gap-2.5 py-1">
            <Checkbox
              id={`${id}-${source._id}`}
              checked={coversSource(rules, source)}
              onChange={(isChosen) => choose(chooseSource(rules, source, isChosen))}
            />
            <label htmlFor={`${id}-${source._id}`} className="flex min-w-0 flex-1 items-center gap-2">
              <DatastoreIcon datastore={source} className="text-text-tertiary" />
              <span className="truncate">{source.name}</span>
            </label>
            <span className="shrink-0 text-text-tertiary tabular-nums">
              {counts?.has(source._id) && describeEntries(source, counts.get(source._id)!)}
            </span>
          </li>
        ))}
      </ul>
    </li>
  );
}
