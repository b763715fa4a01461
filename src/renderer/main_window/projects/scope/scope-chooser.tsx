/*
 * Lets the user pick sources, grouped by kind, and searches for the scope of a project.
 * ScopeChooser waits for the sources and passes the same choice down to both halves, so they
 * change one common draft. SourceChoice keeps nothing but the filter text, which affects what is
 * drawn and leaves the draft alone.
 */
import { useState } from "react";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { compareNames } from "../../formats/compare-names.ts";
import { SearchField } from "../../primitives/search-field.tsx";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { useReadableDatastores } from "../../queries/datastores.ts";
import { kindOf } from "../../sources/datasource-kinds.ts";
import { KindChoice } from "./kind-choice.tsx";
import { SearchChoice } from "./search-choice.tsx";
import type { ScopeChoice } from "./use-scope-choice.ts";

/** With fewer, a glance finds what one looks for. */
const FILTERED_FROM = 12;

/**
 * The draft and the way to change it belong to the caller, which can therefore compare and save
 * it.
 */
export interface ScopeChooserProps {
  readonly choice: ScopeChoice;
}

/** Sources by their kind, and searches. */
export function ScopeChooser({ choice }: ScopeChooserProps) {
  // Undefined while loading and empty when there are none, which are drawn differently. Searches
  // can be chosen in both cases.
  const { data: sources } = useReadableDatastores();
  return (
    <>
      <section aria-label="Sources">
        <h3 className="mb-2 font-medium">Sources</h3>
        {!sources && <SkeletonLines />}
        {sources?.length === 0 && (
          <p className="text-text-tertiary">
            There are none yet. What you import can be chosen here at any time.
          </p>
        )}
        {sources && sources.length > 0 && <SourceChoice sources={sources} choice={choice} />}
      </section>
      <SearchChoice choice={choice} />
    </>
  );
}

function SourceChoice({ sources, choice }: ScopeChooserProps & { readonly sources: readonly UiDatastore[] }) {
  const [filter, setFilter] = useState("");
  const wanted = filter.trim().toLowerCase();
  // The name of the kind counts as well, so typing it brings up all of its sources. An empty
  // filter is part of every text and lets everything pass.
  const isWanted = ({ name, datasourceName }: UiDatastore) =>
    `${name} ${kindOf(datasourceName).name}`.toLowerCase().includes(wanted);
  // Grouped by id but sorted by the name of the kind. Groups are never empty, so the first member
  // can be read.
  const kinds = [...Map.groupBy(sources, ({ datasourceId }) => datasourceId).values()].toSorted(
    ([one], [other]) => compareNames(kindOf(one!.datasourceName).name, kindOf(other!.datasourceName).name),
  );
  // A kind stays as long as one of its sources passes. It is handed over with all members besides
  // the filtered ones, since its checkbox has to judge and change the whole kind.
  const shown = kinds.filter((members) => members.some(isWanted));
  // The field depends on the number of all sources, not of those that pass, so it does not
  // disappear while someone types.
  return (
    <>
      {sources.length >= FILTERED_FROM && (
        <SearchField
          label="Filter sources"
          placeholder="Filter"
          value={filter}
          onChange={setFilter}
          className="mb-2"
        />
      )}
      <ul className="max-h-80 divide-y divide-border-subtle overflow-y-auto rounded-lg border border-border-default">
        {shown.map((members) => (
          <KindChoice
            key={members[0]!.datasourceId}
            sources={members}
            shown={members.filter(isWanted)}
            choice={choice}
          />
        ))}
        {shown.length === 0 && <li className="px-3 py-2 text-text-tertiary">No source is called that.</li>}
      </ul>
    </>
  );
}
